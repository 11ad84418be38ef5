/** A box over the page with one button. The page's scripts go on behind it. */
export const showMessageBox = (title: string, message: string, onClosed: () => void): void => {
  const box = document.createElement('dialog');
  box.style.cssText =
    'max-width:420px;padding:24px;border:1px solid #8886;border-radius:8px;font:14px/1.5 sans-serif';
  const heading = document.createElement('strong');
  heading.textContent = title;
  const text = document.createElement('p');
  text.textContent = message;
  const button = document.createElement('button');
  button.textContent = 'OK';
  button.autofocus = true;
  button.style.cssText = 'float:right;padding:6px 24px';
  button.addEventListener('click', () => box.close());
  box.addEventListener('close', () => {
    box.remove();
    onClosed();
  });
  box.append(heading, text, button);
  document.documentElement.append(box);
  box.showModal();
};
