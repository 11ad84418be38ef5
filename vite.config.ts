import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

const pages = join(import.meta.dirname, 'src/pages');

/** Lets every page and worker load the settings of the installation before its own scripts. */
const handover: Plugin = {
  name: 'handover',
  apply: 'build',
  transformIndexHtml: () => [{ tag: 'script', attrs: { src: '/handover.js' }, injectTo: 'head-prepend' }],
};

/** Charts, grids and sheets come when a screen needs them, or the program would open late. */
const heavyLibraries = /node_modules\/(ag-grid|recharts|lightweight-charts|write-excel-file|@hello-pangea)/;

const firstLoad: Plugin = {
  name: 'first-load',
  apply: 'build',
  generateBundle(_, bundle) {
    const seen = new Set<string>();
    const visit = (name: string) => {
      const chunk = bundle[name];
      if (seen.has(name) || chunk?.type !== 'chunk') return;
      seen.add(name);
      for (const id of chunk.moduleIds) {
        const [library] = heavyLibraries.exec(id) ?? [];
        if (!library) continue;
        const complaint = `The main page loads ${library} at its start (${id}). Import it where it is needed.`;
        if (process.env.CI) this.error(complaint);
        return this.warn(complaint);
      }
      chunk.imports.forEach(visit);
    };
    for (const file of Object.values(bundle)) {
      if (file.type !== 'chunk' || !file.isEntry || file.name !== 'index') continue;
      // The code of the screens comes behind the page's first lines.
      [file.fileName, ...file.dynamicImports].forEach(visit);
    }
  },
};

/** The pages, one for each kind of window. */
export default defineConfig({
  root: pages,
  plugins: [react(), handover, firstLoad],
  worker: {
    format: 'es',
    rolldownOptions: { output: { banner: 'import "/handover.js";' } },
  },
  build: {
    outDir: join(import.meta.dirname, 'dist/pages'),
    emptyOutDir: true,
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      input: ['index', 'secondWindow', 'spotWindow', 'mtmChartWindow', 'brokerPositions'].map((page) =>
        join(pages, `${page}.html`),
      ),
    },
  },
});
