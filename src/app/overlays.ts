/** Adds or removes a child only where that changes something. */
const safeDOM = {
  append(parent: HTMLElement, child: HTMLElement): void {
    if (!parent.contains(child)) parent.append(child);
  },
  remove(parent: HTMLElement, child: HTMLElement): void {
    if (parent.contains(child)) child.remove();
  },
};

const css = `
  .loading-overlay {
    position: fixed; inset: 0; z-index: 9999;
    display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 28px;
    background: #282c34; color: #fff; font: 500 14px Inter, sans-serif; font-variant-numeric: tabular-nums;
  }
  .loading-overlay i { width: 40px; height: 40px; background: #fff; animation: loading-square 3s ease-in-out infinite; }
  @keyframes loading-square {
    25% { transform: perspective(100px) rotateX(180deg) rotateY(0); }
    50% { transform: perspective(100px) rotateX(180deg) rotateY(180deg); }
    75% { transform: perspective(100px) rotateX(0) rotateY(180deg); }
    100% { transform: perspective(100px) rotateX(0) rotateY(0); }
  }
`;

const createOverlay = (label?: HTMLElement) => {
  const style = document.createElement('style');
  style.textContent = css;
  const element = document.createElement('div');
  element.className = 'loading-overlay';
  element.role = 'status';
  element.ariaLabel = 'Loading';
  element.append(style, document.createElement('i'), ...(label ? [label] : []));
  return {
    appendLoading: () => safeDOM.append(document.body, element),
    removeLoading: () => safeDOM.remove(document.body, element),
  };
};

const createPercentageOverlay = () => {
  const label = document.createElement('span');
  const setPercent = (percentage: number): void => {
    label.textContent = `${Math.round(percentage)}%`;
  };
  setPercent(0);
  return { ...createOverlay(label), setPercent };
};

let spinner: ReturnType<typeof createOverlay> | undefined;
let percentageOverlay: ReturnType<typeof createPercentageOverlay> | undefined;

/** Covers the whole window while something loads. Both overlays exist once per page; the later one lies on top. */
export const useLoading = () => {
  spinner ??= createOverlay();
  return spinner;
};

/** Covers the whole window as well, with a percentage below the square. */
export const usePercentageLoading = () => {
  percentageOverlay ??= createPercentageOverlay();
  return percentageOverlay;
};
