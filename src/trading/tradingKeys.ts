import { useEffect, useEffectEvent } from 'react';

/**
 * The tables that trade at a key press, in the order in which they are asked. Open positions answer only while the
 * keyboard focus is in their grid.
 */
const tables = ['openPositions', 'chain', 'closedPositions'] as const;
type TradingTable = (typeof tables)[number];

/** Carries a key press out and answers true, or leaves it to the next table. */
type TakeKey = (event: KeyboardEvent) => boolean;

const takers: { place: number; take: TakeKey }[] = [];

const handOver = (event: KeyboardEvent) => {
  if (event.defaultPrevented) return;
  if (takers.some(({ take }) => take(event))) event.preventDefault();
};

/** Listens to the keys of the whole page. Only one of the listening tables carries out a press. */
export const useTradingKeys = (table: TradingTable, take: TakeKey): void => {
  const onKey = useEffectEvent(take);
  useEffect(() => {
    const taker = { place: tables.indexOf(table), take: (event: KeyboardEvent) => onKey(event) };
    takers.push(taker);
    takers.sort((one, other) => one.place - other.place);
    window.addEventListener('keydown', handOver);
    return () => {
      takers.splice(takers.indexOf(taker), 1);
      if (takers.length === 0) window.removeEventListener('keydown', handOver);
    };
  }, [table]);
};

const notText = ['button', 'checkbox', 'radio', 'reset', 'submit'];

/** Whether the keyboard focus is where keys write a text or choose from a list. */
export const isTyping = (element: Element | null = document.activeElement): boolean =>
  element instanceof HTMLInputElement
    ? !notText.includes(element.type)
    : Boolean(element?.matches('textarea, select, [contenteditable=true], [role=combobox], [role=option]'));
