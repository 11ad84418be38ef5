import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { createBatch } from '../../marketdata';
import {
  createFrameBatch,
  type Frame,
  type Line,
  type LinePlan,
  type PricedOptions,
  useLine,
  usePricedOptions,
  useTickRoutine,
} from '../../marketdata/page';
import type { BrokerAccount, InstrumentId } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import type { StreamEnd } from './useBrokerStream';

type TakePrice = (id: InstrumentId, price: number) => void;

/** A line on which a broker sends an account's orders and, to the primary, prices. */
interface PricedLine extends Line {
  /** The broker takes requests from now on. */
  joined(): void;
  /** Absent unless the account is the primary. */
  takePrice: TakePrice | undefined;
}

interface PricedPlan extends Pick<LinePlan, 'address' | 'onClose' | 'words'> {
  account: BrokerAccount;
  session: string | null | undefined;
  /** Absent where the line is open for prices alone. */
  orders: StreamEnd | undefined;
  /** Milliseconds for which prices are gathered. */
  batchInterval: number;
  onOpen(line: PricedLine): void;
  onFrame(frame: Frame, line: PricedLine): void;
  /** The requests for prices. `isFirst` if this connection has not been asked for the primary's prices yet. */
  priceRequests(options: PricedOptions, isFirst: boolean): string[];
}

/**
 * Holds a line for orders and prices. The returned element must be mounted. It alone is drawn again when other options
 * need prices, not the account's stream.
 */
export const usePricedLine = ({ orders, batchInterval, priceRequests, ...plan }: PricedPlan): ReactNode => {
  const isPrimary = useInstrumentStoreContext().primaryBroker.id === plan.account.id;
  const [joins, setJoins] = useState(0);
  const isJoined = useRef(false);
  const sink = useRef<TakePrice>(undefined);

  const joined = () => {
    isJoined.current = true;
    setJoins((count) => count + 1);
    orders?.joined();
  };
  const primaryCargo = orders ? 'prices and order updates' : 'prices';
  const line = useLine({
    ...plan,
    carries: isPrimary ? primaryCargo : 'order updates',
    onOpen: (opened) => {
      isJoined.current = false;
      plan.onOpen({ ...opened, joined, takePrice: undefined });
    },
    onFrame: (frame, from) => plan.onFrame(frame, { ...from, joined, takePrice: sink.current }),
    onClose: () => {
      orders?.left();
      plan.onClose?.();
    },
  });

  const ask = (options: PricedOptions, isFirst: boolean) => {
    if (isJoined.current) for (const request of priceRequests(options, isFirst)) line.send(request);
  };
  return isPrimary && joins > 0 && <Prices key={joins} {...{ line, sink, ask, batchInterval }} />;
};

interface PricesProps {
  line: Line;
  sink: RefObject<TakePrice | undefined>;
  ask(options: PricedOptions, isFirst: boolean): void;
  batchInterval: number;
}

/** Asks one connection for the primary's prices and hands them on, the newest of each, once per display frame. */
const Prices = ({ line, sink, ask, batchInterval }: PricesProps) => {
  const takeTicks = useEffectEvent(useTickRoutine());
  useEffect(() => {
    const frames = createFrameBatch<InstrumentId, number>((prices) => takeTicks(prices));
    const batch = createBatch<InstrumentId, number>((prices) => {
      line.pricesCame();
      frames.add(prices);
    }, batchInterval);
    batch.start();
    sink.current = batch.set;
    return () => {
      sink.current = undefined;
      batch.stop();
      frames.end();
    };
  }, [line, sink, batchInterval]);

  const options = usePricedOptions();
  const isFirst = useRef(true);
  useWhenChanged([options], () => {
    ask(options, isFirst.current);
    isFirst.current = false;
  });
  return null;
};
