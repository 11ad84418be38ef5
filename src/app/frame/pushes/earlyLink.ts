import { ipcBridge, type PushListener } from '../../../shell/bridge/page';

let link: string | undefined;
const keep: PushListener<'deeplink-url'> = (_event, arrived) => {
  link = arrived;
};

/** Keeps the link with which the program was started. It arrives before the page can follow it. */
export const keepEarlyLink = (): void => ipcBridge()?.on('deeplink-url', keep);

/** Hands over the early link. From then on, the caller has to listen for links himself. */
export const takeEarlyLink = (): string | undefined => {
  ipcBridge()?.off('deeplink-url', keep);
  const taken = link;
  link = undefined;
  return taken;
};
