import { useEffect, useState } from 'react';
import type { InstrumentData } from '../records';
import { getInstrumentData } from './instrumentFiles';
import { onNewInstruments } from './instrumentNews';

/** Gives `take` the brokers' instruments, and again when a file comes late. Returns the function that ends this. */
export const followInstruments = (take: (instruments: InstrumentData) => void): (() => void) => {
  let isOver = false;
  const read = () =>
    void getInstrumentData().then((instruments) => {
      if (!isOver) take(instruments);
    });
  read();
  const stopListening = onNewInstruments(read);
  return () => {
    isOver = true;
    stopListening();
  };
};

/** The brokers' instruments; nothing until the first files are read. */
export const useInstruments = (): InstrumentData | undefined => {
  const [instruments, setInstruments] = useState<InstrumentData>();
  useEffect(() => followInstruments(setInstruments), []);
  return instruments;
};
