interface Timer {
  due: number;
  run(): void;
}

/**
 * Keeps the timers of a hidden tab on time. A browser holds back the timers of a tab that is hidden or covered, after
 * some minutes to one a minute: a timed exit came up to a minute late, and an exit of many orders took half as long
 * again. A worker's timers keep their time. At each of its beats, the hidden page runs its timers that are due.
 */
export const keepTimersOnTime = (): void => {
  const timers = new Map<number, Timer>();

  window.setTimeout = new Proxy(window.setTimeout, {
    apply: (start, _, [callback, delay, ...values]) => {
      const run = () => {
        if (timers.delete(id)) callback(...values);
      };
      const id = start(run, delay);
      timers.set(id, { due: performance.now() + (Number(delay) || 0), run });
      return id;
    },
  });
  window.setInterval = new Proxy(window.setInterval, {
    apply: (start, _, [callback, interval, ...values]) => {
      const next = () => performance.now() + (Number(interval) || 0);
      const timer = {
        due: next(),
        run: () => {
          timer.due = next();
          callback(...values);
        },
      };
      const id = start(() => {
        if (!document.hidden || timer.due <= performance.now()) timer.run();
      }, interval);
      timers.set(id, timer);
      return id;
    },
  });
  const stopping: ProxyHandler<typeof clearTimeout> = {
    apply: (stop, _, [id]) => {
      timers.delete(id);
      stop(id);
    },
  };
  window.clearTimeout = new Proxy(window.clearTimeout, stopping);
  window.clearInterval = new Proxy(window.clearInterval, stopping);

  const worker = new Worker(new URL('./beatWorker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = () => {
    if (!document.hidden) return;
    const due = [...timers]
      .filter(([, timer]) => timer.due <= performance.now())
      .sort(([, one], [, other]) => one.due - other.due);
    for (const [id, timer] of due) {
      try {
        // A timer that ran before may have stopped this one.
        if (timers.has(id)) timer.run();
      } catch (failure) {
        reportError(failure);
      }
    }
  };
};
