import { styled } from '@mui/material/styles';
import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { getInstrumentDetails, InstrumentLotSize, readSymbol } from '../../../model';
import { useInstrumentStoreContext } from '../../../model/page';
import { readable } from '../../../ui/page';
import type { PositionGridRow } from '../../records';
import { focusCell } from '../focusCell';
import { isPriceText } from './slTargetLevels';

/** What the cells that set a position's level have in common. */

const IDLE_COMMIT_MS = 2500;

/** Shares of the position; "M" is the default order quantity. */
export const SHARES = ['1', '9/10', '3/4', '1/2', '1/4', 'M'];

export const Frame = styled('div')(({ theme: { palette } }) => ({
  display: 'flex',
  alignItems: 'center',
  width: '100%',
  height: 26,
  paddingRight: 1,
  border: `1px solid ${palette.divider}`,
  borderRadius: 4,
  '&:focus-within': { borderColor: palette.primary.main },
  '& input': {
    flex: '1 0 7.7ch',
    width: 0,
    padding: '0 0 0 4px',
    border: 0,
    outline: 0,
    font: 'inherit',
    color: 'inherit',
    backgroundColor: 'transparent',
  },
  // Fields without a level are pale, so that the armed levels stand out.
  '&[data-set=false]:not(:focus-within, :hover)': { '& input, & button': { color: palette.text.disabled } },
  '&[data-set=true]': { borderColor: readable.primary(palette.mode) },
  // A level takes the width that it needs. An empty field leaves the choices where they stand.
  '@supports (field-sizing: content)': {
    '& input': { flexBasis: 'auto', width: 'auto', fieldSizing: 'content' },
    '& input:placeholder-shown': { flexBasis: 0, minWidth: 0 },
  },
  // Long choices break into two lines before they take the level's room.
  '& .choices': { display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', lineHeight: 1 },
  '&[data-set=true] input': { fontWeight: 700, color: readable.primary(palette.mode) },
  '& button': {
    display: 'flex',
    alignItems: 'center',
    padding: '0 0 0 3px',
    border: 0,
    font: 'inherit',
    fontSize: 12,
    color: palette.text.secondary,
    backgroundColor: 'transparent',
    cursor: 'pointer',
  },
  '& .select::after': { content: '"▾"' },
  '& > :last-child:not([aria-pressed])': { paddingRight: 2 },
  '& svg': { fontSize: 14 },
  '& [aria-pressed=true]': { color: palette.success.main },
}));

/** Lists the whole lots that the position has. */
export const useWholeLots = ({ tradingSymbol, instrument, netQuantity }: PositionGridRow) => {
  const { indexContractExpirations } = useInstrumentStoreContext();
  return () => {
    const { LotSize } = getInstrumentDetails(
      indexContractExpirations,
      instrument,
      readSymbol(tradingSymbol).expiry,
    );
    const lotSize = LotSize || InstrumentLotSize[instrument] || 0;
    return Array.from({ length: lotSize ? Math.floor(Math.abs(netQuantity) / lotSize) : 0 }, (_, place) => {
      const value = String((place + 1) * lotSize);
      return { value, text: value };
    });
  };
};

/** For a field that refuses a text: React is about to put the level back, with the caret behind it. */
export const selectWhenPutBack = (field: HTMLInputElement): void => queueMicrotask(() => field.select());

/**
 * The field of a level, committed by Enter, by leaving it, or a while after the last change. `commit` gets 0 for no
 * level, and answers whether it has accepted the level.
 */
export const useLevelInput = (level: number, commit: (level: number) => boolean) => {
  /** The typed text that is not committed yet. */
  const [pending, setPending] = useState<{ draft: string }>();
  const field = useRef<HTMLInputElement>(null);
  const text = pending?.draft ?? String(level);
  // The change is cleared at once: a field that loses the keyboard focus with a change in it would commit that again.
  const end = () => flushSync(() => setPending(undefined));
  const commitText = (): boolean => {
    end();
    // A point alone is no level yet.
    const isAccepted = text !== '.' && commit(Number(text));
    // The field shows the level of before again. What is typed next replaces that.
    if (!isAccepted && document.activeElement === field.current) field.current?.select();
    return isAccepted;
  };
  const commitWhenIdle = useEffectEvent(commitText);
  useEffect(() => {
    if (!pending) return;
    const idle = setTimeout(() => commitWhenIdle(), IDLE_COMMIT_MS);
    return () => clearTimeout(idle);
  }, [pending]);

  const input: ComponentProps<'input'> = {
    ref: field,
    inputMode: 'decimal',
    placeholder: 'Type a number…',
    value: text,
    onChange: ({ target }) => {
      if (isPriceText(target.value)) setPending({ ...pending, draft: target.value });
      else if (pending?.draft === undefined) selectWhenPutBack(target);
    },
    onFocus: ({ target }) => target.select(),
    onBlur: () => pending && commitText(),
    onKeyDown: ({ key, currentTarget }) => {
      if (key === 'Escape') {
        end();
        currentTarget.select();
      }
      if (key === 'Enter' && commitText()) {
        currentTarget.blur();
        focusCell(currentTarget);
      }
    },
  };
  return input;
};
