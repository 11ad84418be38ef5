import { type PointerEvent, type RefObject, useEffect, useState } from 'react';
import type { StraddleDrawing } from './createStraddleChart';
import {
  type ChartMeasure,
  moveChartMeasure,
  type Pointed,
  releaseChartMeasure,
  startChartMeasure,
} from './measure';

/** The measuring tool: on while its button is, or while Shift is held. */
export const useMeasure = (drawing: RefObject<StraddleDrawing | null>) => {
  const [isOn, setIsOn] = useState(false);
  const [isShiftHeld, setIsShiftHeld] = useState(false);
  const [measure, setMeasure] = useState<ChartMeasure>();

  useEffect(() => {
    const onKey = ({ key, type }: KeyboardEvent) => {
      if (key === 'Shift') setIsShiftHeld(type === 'keydown');
      if (key !== 'Escape') return;
      setMeasure(undefined);
      setIsOn(false);
    };
    const listening = new AbortController();
    window.addEventListener('keydown', onKey, listening);
    window.addEventListener('keyup', onKey, listening);
    // Shift may be let go in another window.
    window.addEventListener('blur', () => setIsShiftHeld(false), listening);
    return () => listening.abort();
  }, []);

  const pointed = ({ currentTarget, clientX, clientY }: PointerEvent): Pointed => {
    const { left, top } = currentTarget.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    return { x, y, ...drawing.current?.readAt(x, y) };
  };
  const isCapturing = isOn || isShiftHeld || measure?.isPinned === false;

  return {
    measure,
    isOn,
    toggle: () => {
      if (isOn) setMeasure(undefined);
      setIsOn(!isOn);
    },
    clear: () => setMeasure(undefined),
    /** The handlers of the layer that takes the mouse from the chart; none while the chart has it. */
    capture: isCapturing && {
      onPointerDown: (event: PointerEvent) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        setMeasure(startChartMeasure(measure, pointed(event)));
      },
      onPointerMove: (event: PointerEvent) => {
        const at = pointed(event);
        setMeasure((present) => moveChartMeasure(present, at));
      },
      onLostPointerCapture: () => setMeasure(releaseChartMeasure),
    },
  };
};
