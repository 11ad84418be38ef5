import { expect, it } from 'vitest';
import { pasteInto, typeInto } from './codeBoxes';

it.each([
  ['a character in an empty box', '12', 2, '3', '123', 3],
  ['a character behind a gap, which there is none of', '12', 5, '3', '123', 3],
  ['another character in a filled box', '1234', 1, 'x', '1x34', 2],
  ['a character beside the one in the box', '1234', 1, 'x2', '1x34', 2],
  ['the character that the box holds', '1234', 1, '2', '1234', 2],
  ['the last character', '12345', 5, '6', '123456', 5],
  ['a whole code at once', '', 0, '123456', '123456', 5],
  ['nothing in a middle box', '1234', 1, '', '134', 1],
  ['nothing in the last filled box', '1234', 3, '', '123', 2],
  ['nothing in the first box', '1', 0, '', '', 0],
])('types %s', (_, before, box, text, code, focus) =>
  expect(typeInto(before, box, text, 6)).toEqual({ code, focus }),
);

it.each([
  ['a whole code', '', 0, '123456', '123456', 5],
  ['too much', '1', 1, '23456789', '123456', 5],
  ['in place of all that follows', '123456', 3, 'xy', '123xy', 5],
  ['from the first empty box on', '12', 4, 'xy', '12xy', 4],
])('pastes %s', (_, before, box, text, code, focus) =>
  expect(pasteInto(before, box, text, 6)).toEqual({ code, focus }),
);
