// @vitest-environment jsdom
import { notifyManager, QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cacheKey } from './cacheKey';
import { useLiveElement, writeText } from './useLiveElement';

const priceKey = (id: number) => cacheKey<number>()('price', id);
const draw = vi.fn((figure: HTMLElement, unit: string, values: (number | undefined)[]) =>
  writeText(figure, `${values.join('+')}${unit}`),
);

const Figure = ({ ids, unit = '' }: { ids: number[]; unit?: string }) => {
  const element = useLiveElement(ids.map(priceKey), (figure, ...values) => draw(figure, unit, values));
  return unit === 'hidden' ? null : <b ref={element} />;
};

let cache: QueryClient;
let page: ReturnType<typeof render>;
const show = (figure: React.ReactElement) => (
  <StrictMode>
    <QueryClientProvider client={cache}>{figure}</QueryClientProvider>
  </StrictMode>
);
const reads = (text: string) => vi.waitFor(() => expect(page.container.textContent).toBe(text));

beforeEach(() => {
  cache = new QueryClient();
  cache.setQueryData(priceKey(1), 10);
  page = render(show(<Figure ids={[1, 2]} />));
});
afterEach(cleanup);

it('shows what its entries hold now, whatever becomes of them', async () => {
  await reads('10+');
  cache.setQueryData(priceKey(2), 20);
  await reads('10+20');
  cache.removeQueries({ queryKey: priceKey(1) });
  await reads('+20');
});

it('follows other entries, in another way, as soon as it is told', async () => {
  cache.setQueryData(priceKey(3), 30);
  // A change of the old entry is still on its way.
  cache.setQueryData(priceKey(1), 11);
  page.rerender(show(<Figure ids={[3]} unit="%" />));
  await reads('30%');
  cache.setQueryData(priceKey(1), 12);
  cache.setQueryData(priceKey(3), 31);
  await reads('31%');
  page.rerender(show(<Figure ids={[3]} unit="hidden" />));
  cache.setQueryData(priceKey(3), 32);
  page.rerender(show(<Figure ids={[3]} />));
  await reads('32');
});

it('is drawn once for a whole batch, and no more when it has gone', async () => {
  const write = (price: number) =>
    notifyManager.batch(() => {
      for (const id of [1, 2]) cache.setQueryData(priceKey(id), price);
    });
  draw.mockClear();
  write(5);
  await reads('5+5');
  expect(draw).toHaveBeenCalledOnce();
  page.unmount();
  write(6);
  await new Promise((later) => setTimeout(later, 20));
  expect(draw).toHaveBeenCalledOnce();
});
