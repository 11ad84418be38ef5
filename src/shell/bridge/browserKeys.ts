type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

interface KeyPlace {
  isMac: boolean;
  /** The user is typing in a field. */
  isTyping: boolean;
}

const moving = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End'];
const zooming = ['+', '=', '-', '_', '0'];

/** What the browser may still do with Ctrl or Cmd: reload, zoom, edit, copy and scroll. */
const kept = {
  plain: ['r', 'a', 'c', 'v', 'x', 'y', 'z', 'Backspace', 'Delete', 'Insert', ...zooming, ...moving],
  shifted: ['v', 'z', ...zooming, ...moving],
};

/** The key as the browser reads it. On a layout without Latin letters, it goes by the place of the key. */
const nameOf = ({ key, code }: KeyPress): string => {
  if (key.length > 1) return key;
  return (key > '~' ? code.replace(/^(Key|Digit)/, '') : key).toLowerCase();
};

/** Whether a key press is a browser command that a window of the program must not carry out. */
export const isBrowserKey = (press: KeyPress, { isMac, isTyping }: KeyPlace): boolean => {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press;
  // The system's own way to close a window.
  if (altKey && key === 'F4') return false;
  if (/^(F\d+|Browser.+)$/.test(key) || (shiftKey && key === 'Escape')) return true;
  if (isMac) {
    // On a Mac, Ctrl and Option edit and write. Cmd with an arrow goes back a page, except in a field.
    if (!metaKey) return false;
    if (altKey || (!isTyping && /^Arrow(Left|Right)$/.test(key))) return true;
  } else {
    // Windows reports AltGr, which writes signs, as Ctrl and Alt.
    if (altKey) return !ctrlKey;
    if (!ctrlKey) return false;
  }
  return !kept[shiftKey ? 'shifted' : 'plain'].includes(nameOf(press));
};

/** Stops the browser, but hides that from the page's own listeners, which skip a key that is already prevented. */
const keepFromBrowser = (event: KeyboardEvent) => {
  event.preventDefault();
  let isTaken = false;
  Object.defineProperties(event, {
    defaultPrevented: { get: () => isTaken },
    preventDefault: {
      value: () => {
        isTaken = true;
      },
    },
  });
};

const BACK_AND_FORWARD = [3, 4];

/** Switches off the browser's keys, mouse buttons and menu. It listens first, so no part of the page can stop it. */
export const silenceBrowser = (): void => {
  const isMac = navigator.platform.startsWith('Mac');
  const onKey = (event: KeyboardEvent) => {
    const isTyping = document.activeElement?.matches('input, textarea') ?? false;
    // When the browser fills in a form, it sends events that name no key.
    if (event.key && isBrowserKey(event, { isMac, isTyping })) keepFromBrowser(event);
  };
  // The history keeps only one entry, so that no button and no swipe can leave the page.
  history.pushState = history.replaceState;
  addEventListener('keydown', onKey, true);
  addEventListener('contextmenu', (event) => event.preventDefault(), true);
  addEventListener(
    'mouseup',
    (event) => BACK_AND_FORWARD.includes(event.button) && event.preventDefault(),
    true,
  );
};
