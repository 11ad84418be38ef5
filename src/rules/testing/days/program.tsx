// Loaded anew for every page, with what a trader does in it.
import type { Address } from '../lives/addresses';
import { open as openProgram } from '../lives/program';
import { hands } from './dashboard';
import * as deeds from './deeds';

export { FamilyActions, Home } from '../lives/program';
export { Dashboard } from './dashboard';

export const open = (address: Address) => ({
  ...openProgram(address),
  hands,
  /** The deeds of this page: what the program's modules keep ends with it. */
  deeds,
});
export type DayPage = ReturnType<typeof open>;
