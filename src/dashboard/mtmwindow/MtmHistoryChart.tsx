import ContentCopy from '@mui/icons-material/ContentCopy';
import Download from '@mui/icons-material/Download';
import Box from '@mui/material/Box';
import Stack from '@mui/material/Stack';
import { useTheme } from '@mui/material/styles';
import { memo, useEffect, useRef } from 'react';
import { XIcon } from '../../content/page';
import { now, type ShownAccount } from '../../model';
import { useWhenChanged } from '../../model/page';
import {
  ChartButton,
  copyPicture,
  downloadPicture,
  drawMtm,
  type MtmDrawing,
  MtmSeries,
  markPicture,
} from '../../ui/charts/page';
import { openInBrowser, shareAddress } from '../../ui/page';
import { parseIntervalSeconds } from '../intervals';
import type { MtmDay } from './MtmDay';

interface MtmHistoryChartProps {
  history: MtmDay;
  /** The account's id. */
  broker: string;
  brokerData: { data: Pick<ShownAccount, 'id' | 'interactiveUserId'>[] } | null | undefined;
  interval: string;
  /** The chart has a share button of its own. */
  isShared?: boolean;
}

/** Keeps the drawing in the box up to date with the day. */
const useMtmDrawing = (history: MtmDay, seconds: number) => {
  const theme = useTheme();
  const box = useRef<HTMLDivElement>(null);
  const drawing = useRef<MtmDrawing>(null);
  useEffect(() => {
    drawing.current = drawMtm(box.current!, theme);
    return drawing.current.remove;
  }, [theme]);
  useWhenChanged([theme, history, seconds], () => {
    const { show, add } = drawing.current!;
    const showAll = () => show(new MtmSeries(history.points, seconds));
    showAll();
    return history.subscribe((newest) => (newest ? add(newest) : showAll()));
  });
  return { box, picture: () => drawing.current!.picture() };
};

/** The day's curve, as large as the room it is given, with the buttons that take a picture of it. */
export const MtmHistoryChart = memo(
  ({ history, broker, brokerData, interval, isShared }: MtmHistoryChartProps) => {
    const { mode } = useTheme().palette;
    const seconds = parseIntervalSeconds(interval);
    const { box, picture } = useMtmDrawing(history, seconds);
    const view = () => box.current!.ownerDocument.defaultView!;

    const download = () => {
      const userId = brokerData?.data.find(({ id }) => String(id) === broker)?.interactiveUserId ?? '';
      downloadPicture(picture(), `mtm chart ${userId} ${new Date(now()).toISOString()}.png`, view());
    };
    const copy = () =>
      copyPicture(picture(), view()).catch((failure) => console.error('Copy failed', failure));
    const share = async () => {
      const figures = {
        ...new MtmSeries(history.points, seconds).extremes,
        current: history.points.at(-1)?.mtm,
      };
      try {
        await copyPicture(markPicture(picture(), mode, 20));
      } catch (failure) {
        console.error('Copy image for Twitter share failed', failure);
      }
      await openInBrowser(await shareAddress(figures));
    };

    return (
      <Box sx={{ position: 'relative', flex: 1, minHeight: 0 }}>
        <Box ref={box} sx={{ position: 'absolute', inset: 0, overflow: 'hidden', borderRadius: 1 }} />
        <Stack direction="row" sx={{ position: 'absolute', top: 8, left: 8, zIndex: 3, gap: 0.5 }}>
          <ChartButton title="Download image" onClick={download}>
            <Download />
          </ChartButton>
          <ChartButton title="Copy image" onClick={copy}>
            <ContentCopy />
          </ChartButton>
          {isShared && (
            <ChartButton title="Share to X (Twitter)" onClick={share}>
              <XIcon />
            </ChartButton>
          )}
        </Stack>
      </Box>
    );
  },
);
