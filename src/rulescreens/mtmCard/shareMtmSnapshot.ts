import type { Theme } from '@mui/material/styles';
import type { QueryClient } from '@tanstack/react-query';
import { backupMtmHistoryKey, type MtmPoint, mtmHistoryKey, utcDay } from '../../model';
import { loadMtmHistory } from '../../model/page';
import { copyPicture, drawMtm, MtmSeries, markPicture, mergeMtmPoints } from '../../ui/charts/page';
import { shareAddress } from '../../ui/page';

const BUCKET_SECONDS = 300;

export interface MtmSnapshot {
  /** The address of the new post. */
  address: string;
  /** The clipboard holds the graph. */
  isCopied: boolean;
}

const pointsOfToday = async (cache: QueryClient, accountId: number): Promise<MtmPoint[]> => {
  const day = utcDay();
  const stored = await loadMtmHistory(day, String(accountId)).catch((failure) => {
    console.error('Failed to load the MTM history:', failure);
    return [];
  });
  // The last batch may have reached the database only after the reading began, so it is merged in as well.
  const backup = cache.getQueryData(backupMtmHistoryKey(day, accountId)) ?? [];
  return mergeMtmPoints(stored, backup, cache.getQueryData(mtmHistoryKey(day, accountId)) ?? []);
};

const drawOffScreen = (series: MtmSeries, theme: Theme): HTMLCanvasElement | undefined => {
  const box = document.body.appendChild(document.createElement('div'));
  box.style.cssText = 'position:fixed;left:-9999px;top:0;width:700px;height:400px';
  let drawing: ReturnType<typeof drawMtm> | undefined;
  try {
    drawing = drawMtm(box, theme);
    drawing.show(series);
    return markPicture(drawing.picture(), theme.palette.mode, 16);
  } catch (failure) {
    console.error('Offscreen graph render failed', failure);
    return undefined;
  } finally {
    box.remove();
    drawing?.remove();
  }
};

const copy = (picture: HTMLCanvasElement): Promise<boolean> =>
  copyPicture(picture).then(
    () => true,
    (failure) => {
      console.error('Copy image to clipboard failed', failure);
      return false;
    },
  );

/** Puts the graph of the account's day on the clipboard, and writes the post that goes with it. */
export const shareMtmSnapshot = async (
  cache: QueryClient,
  { accountId, current, theme }: { accountId: number; current: number; theme: Theme },
): Promise<MtmSnapshot> => {
  const series = new MtmSeries(await pointsOfToday(cache, accountId), BUCKET_SECONDS);
  const picture = drawOffScreen(series, theme);
  const isCopied = picture !== undefined && (await copy(picture));
  return { isCopied, address: await shareAddress({ ...series.extremes, current }) };
};
