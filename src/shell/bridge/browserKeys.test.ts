import { expect, it } from 'vitest';
import { isBrowserKey } from './browserKeys';

/** Picks the presses, such as "Ctrl Shift C", that are kept from the browser. */
const silenced = (presses: string[], place = { isMac: false, isTyping: false }, code = '') =>
  presses.filter((press) => {
    const keys = press.split(' ');
    const [ctrlKey, metaKey, altKey, shiftKey] = ['Ctrl', 'Cmd', 'Alt', 'Shift'].map((name) =>
      keys.includes(name),
    ) as [boolean, boolean, boolean, boolean];
    return isBrowserKey({ key: keys.at(-1)!, code, ctrlKey, metaKey, altKey, shiftKey }, place);
  });

it('keeps from the browser what would leave, close or cover the page', () => {
  const presses = [
    ...['F1', 'F3', 'F5', 'F12', 'BrowserBack', 'Alt ArrowLeft', 'Alt Home', 'Shift Escape'],
    ...['Ctrl w', 'Ctrl F4', 'Ctrl p', 'Ctrl Shift C', 'Ctrl Shift R', 'Ctrl Shift Delete'],
  ];
  expect(silenced(presses)).toEqual(presses);
});

it('leaves it reloading, zoom, and the keys that write, edit, copy, scroll and move the focus', () => {
  const presses = [
    ...['Ctrl r', 'Ctrl R', 'Ctrl Shift +', 'Ctrl 0', 'Ctrl c', 'Ctrl Shift Z', 'Ctrl Shift ArrowLeft'],
    ...['w', 'Ctrl Alt @', 'Shift Tab', 'PageDown', 'Escape', 'Alt F4'],
  ];
  expect(silenced(presses)).toEqual([]);
  expect(silenced(['Ctrl म'], undefined, 'KeyC')).toEqual([]);
});

it('knows the keys of a Mac', () => {
  const presses = ['Cmd w', 'Cmd Alt i', 'Cmd ArrowLeft', 'Cmd c', 'Alt ArrowLeft', 'Ctrl e'];
  expect(silenced(presses, { isMac: true, isTyping: false })).toEqual(presses.slice(0, 3));
  expect(silenced(presses, { isMac: true, isTyping: true })).toEqual(presses.slice(0, 2));
});
