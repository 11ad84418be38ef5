import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import puppeteer, { type Page } from 'puppeteer-core';
import { build, type Rolldown } from 'vite';
import type { DeploymentSettings } from '../deployment';

/** The code under test as the page sees it. */
export type Tested = typeof import('./pageEntry');

declare const tested: Tested;

export interface BrowserPage {
  page: Page;
  /** Loads the page anew, with all that the browser has stored. */
  reload(): Promise<void>;
  /** Opens the page once more, beside the first. */
  openTab(): Promise<Page>;
  close(): Promise<void>;
}

const bundle = async (entry: string): Promise<string> => {
  const result = (await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, minify: false, lib: { entry, formats: ['iife'], name: 'tested' } },
  })) as Rolldown.RolldownOutput[];
  return result[0]?.output[0].code ?? '';
};

/** A page of a real browser, from an address of its own, in which `tested` holds what the entry exports. */
export const openBrowserPage = async (
  settings: DeploymentSettings,
  entry = new URL('./pageEntry.ts', import.meta.url).pathname,
): Promise<BrowserPage> => {
  const html = `<!doctype html><body><script>${(await bundle(entry)).replaceAll('</script', '<\\/script')}</script>`;
  const server = createServer((_, reply) =>
    reply.setHeader('content-type', 'text/html; charset=utf-8').end(html),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const browser = await puppeteer.launch({
    executablePath: process.env.PAVONA_BROWSER,
    pipe: true,
    args: ['--no-sandbox'],
    timeout: 0,
    // Otherwise the browser keeps and decodes every reply for its own tools.
    networkEnabled: false,
  });
  const load = async (page: Page) => {
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, { timeout: 0 });
    await page.evaluate((values) => tested.applyDeploymentSettings(values), settings);
  };
  const openTab = async () => {
    const page = await browser.newPage();
    await load(page);
    return page;
  };
  const page = await openTab();
  return {
    page,
    reload: () => load(page),
    openTab,
    close: async () => {
      await browser.close();
      server.close();
    },
  };
};
