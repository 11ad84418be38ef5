import dayjs from 'dayjs';

const indianClock = new Intl.DateTimeFormat('en-GB', {
  timeZone: 'Asia/Kolkata',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});
const grouped = new Intl.NumberFormat('en-IN', { minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** "14:05", in India. */
export const formatChartTimeIst = (seconds: number): string => indianClock.format(seconds * 1000);

/** "5 Jan 02:05 pm", in the machine's time zone. */
export const formatTooltipTime = (seconds: number): string => dayjs.unix(seconds).format('D MMM hh:mm a');

/** "24,500.00". */
export const formatGrouped = (price: number): string => grouped.format(price);
