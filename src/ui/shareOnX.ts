import { loadCaptions } from '../content/page';
import type { CaptionFigures } from '../content/records';
import { deployment } from '../model';
import { ipcBridge } from '../shell/bridge/page';

/** Without the network's address there are no share controls. */
export const canShare = (): boolean => Boolean(deployment().app.xShareAddress);

/** The address of a new post that holds a caption about the day. */
export const shareAddress = async (figures: CaptionFigures): Promise<string> => {
  const { generateTweetCaption } = await loadCaptions();
  const network = deployment().app.xShareAddress?.replace(/\/+$/, '');
  return `${network}/intent/tweet?text=${encodeURIComponent(generateTweetCaption(figures))}`;
};

/** `view` is the window in which the user has clicked, because a plain browser lets no other window open a page. */
export const openInBrowser = async (address: string, view: Window = window): Promise<void> => {
  const desktop = ipcBridge();
  if (desktop) await desktop.invoke('redirectToBrowser', address);
  else view.open(address, '_blank', 'noopener');
};
