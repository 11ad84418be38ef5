import { ipcBridge, type PushListener } from '../../../shell/bridge/page';

let link: string | undefined;
const keep: PushListener<'deeplink-url'> = (_event, arrived) => {
  link = arrived;
};

/** The link with which the program was started arrives before there is anyone to follow it. */
export const keepEarlyLink = (): void => ipcBridge()?.on('deeplink-url', keep);

/** Whoever takes it hears of later ones himself. */
export const takeEarlyLink = (): string | undefined => {
  ipcBridge()?.off('deeplink-url', keep);
  const taken = link;
  link = undefined;
  return taken;
};
