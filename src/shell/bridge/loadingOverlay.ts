/** Covers the page until it is ready. */
export const showLoadingOverlay = (): { remove(): void } => {
  const overlay = document.createElement('div');
  overlay.style.cssText =
    'position:fixed;inset:0;z-index:2147483647;display:grid;place-items:center;background:#282c34';
  const spinner = document.createElement('div');
  spinner.style.cssText =
    'width:40px;height:40px;border:4px solid #ffffff33;border-top-color:#fff;border-radius:50%';
  const turning = spinner.animate(
    { transform: ['rotate(0)', 'rotate(1turn)'] },
    { duration: 1000, iterations: Infinity },
  );
  overlay.append(spinner);

  let isRemoved = false;
  const show = () => {
    if (!isRemoved) document.body.append(overlay);
  };
  if (document.body) show();
  else document.addEventListener('DOMContentLoaded', show, { once: true });

  return {
    remove: () => {
      isRemoved = true;
      // An endless animation keeps the page drawing frames, also when its element is gone.
      turning.cancel();
      overlay.remove();
    },
  };
};
