import type { ThemeMode } from '../../model';

const asPng = (picture: HTMLCanvasElement): Promise<Blob> =>
  new Promise((resolve, reject) =>
    picture.toBlob((png) => (png ? resolve(png) : reject(new Error('The picture is empty.'))), 'image/png'),
  );

/** `view` is the window in which the user asks for the copy: only the one with the focus may use the clipboard. */
export const copyPicture = async (picture: HTMLCanvasElement, view: Window = window): Promise<void> =>
  view.navigator.clipboard.write([new ClipboardItem({ 'image/png': await asPng(picture) })]);

export const downloadPicture = (
  picture: HTMLCanvasElement,
  fileName: string,
  view: Window = window,
): void => {
  const link = view.document.createElement('a');
  link.href = picture.toDataURL('image/png');
  link.download = fileName;
  link.click();
};

/** A copy with the program's name on it, `left` pixels from its edge. */
export const markPicture = (picture: HTMLCanvasElement, mode: ThemeMode, left: number): HTMLCanvasElement => {
  const marked = document.createElement('canvas');
  marked.width = picture.width;
  marked.height = picture.height;
  const pen = marked.getContext('2d')!;
  pen.drawImage(picture, 0, 0);
  pen.font = 'bold 16px sans-serif';
  pen.fillStyle = mode === 'dark' ? '#00e676' : '#1976d2';
  pen.fillText('Pavona', left, 28);
  return marked;
};
