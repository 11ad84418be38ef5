import { createSvgIcon } from '@mui/material/utils';

const sized = { width: 14, height: 14 };

const BlankBox = createSvgIcon(<path d="M0 0h24v24H0z" fillOpacity="0" />, 'BlankBox');
const CheckMark = createSvgIcon(<path d="m9 19-7-7 2.4-2.4L9 14.2 19.6 3.6 22 6z" />, 'CheckMark');
const Dash = createSvgIcon(<path d="M4 10.5h16v3H4z" />, 'Dash');

export const UnfoldArrow = createSvgIcon(
  <path d="m12 5.8 3.2 3.2 1.4-1.4L12 3 7.4 7.6 8.8 9zm0 12.4L8.8 15l-1.4 1.4L12 21l4.6-4.6-1.4-1.4z" />,
  'UnfoldArrow',
);

/** Drawn inside the box of a check box: nothing, a check mark or a dash. */
export const themeCheckboxIcons = {
  icon: <BlankBox sx={sized} />,
  checkedIcon: <CheckMark sx={sized} />,
  indeterminateIcon: <Dash sx={sized} />,
};
