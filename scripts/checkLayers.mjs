// Keeps the parts of the program apart: who may import what, and where keys may be spelled.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { root } from './prepare.mjs';

/** The files of a folder that others may import: its doors and its contracts. Every file may import `ground`. */
const doors = ['index', 'page', 'main', 'records', 'keys', 'storedKeys', 'channels', 'settings'];
/** Further doors of the core, with the folders that may use them. */
const coreDoors = {
  'src/execution/underway': ['orderupdates', 'rules', 'trading', 'strategies', 'app'],
  'src/execution/reports': ['orderupdates'],
};
const ground = [
  'src/model/cache/cacheKey',
  'src/model/storage/storedKey',
  'src/model/clock',
  'src/model/deployment',
];

/** The floors, from the ground up. A file imports only from its own folder and from lower floors. */
const floors = [
  'model',
  'content',
  'gateway',
  'shell',
  'ui',
  'marketdata',
  'execution',
  'orderupdates',
  'rules',
  'trading',
  'rulescreens',
  'strategies',
  'brokers',
  'dashboard',
  'app',
  'main',
  'pages',
];

/** The rooms of `src/execution/placement`, from the ground up as well. */
const rooms = ['side', 'underway', 'owed', 'decide', 'tell', 'watch', 'send'];

/** Files that gather types from all floors, and so may import types from higher ones. */
const typeTables = [
  'src/model/deployment.ts',
  'src/shell/channels.ts',
  'src/shell/shellChannels.ts',
  'src/shell/records.ts',
  'src/shell/account/channels.ts',
];

/** Programs without a page. */
const nodePrograms = ['src/main/start.ts', 'scripts/launch.ts', 'sandbox/main.ts'];

const handSpelledKeys = [
  /\b(query|mutation)Key:\s*\[/g,
  /\b\w*[kK]ey = \[/g,
  /\b(get|set|remove|reset|cancel|invalidate|refetch|fetch|ensure)Quer(y|ies)(Data|State)?(<.*>)?\(\s*\[/g,
  /\blocalStorage(\.(get|set|remove)Item\(\s*|\[)['"`]/g,
];

const faults = [];
const report = (file, line, text) => faults.push(`${file}:${line}  ${text}`);

const listFiles = (folder) =>
  readdirSync(join(root, folder), { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) return listFiles(path);
    return /\.tsx?$/.test(path) ? [path] : [];
  });

const isTestCode = (path) => /\.test\.tsx?$|\/testing\//.test(path);

/** The folder to which a file belongs, and whose doors others must use. Each folder in src/shell has its own doors. */
const ownerOf = (path) => /^src\/(shell\/[^/.]+(?=\/)|[^/]+)/.exec(path)?.[0] ?? path;

/** A file's imports: the path without a file type, and whether only types are imported. */
const importsOf = (file) => {
  const text = readFileSync(join(root, file), 'utf8');
  const statements = text.matchAll(
    /^(?:import|export)\s(type\s)?(?:[^;'"]*?\sfrom\s)?'([^']+)'|import\('([^']+)'\)/gm,
  );
  return [...statements].map((statement) => {
    const [, onlyTypes, fixed, dynamic] = statement;
    const name = fixed ?? dynamic;
    return {
      name,
      onlyTypes: Boolean(onlyTypes),
      target: name.startsWith('.')
        ? relative(root, join(root, dirname(file), name)).replaceAll('\\', '/')
        : undefined,
      line: text.slice(0, statement.index).split('\n').length,
    };
  });
};

const resolve = (target) =>
  ['.ts', '.tsx', '/index.ts'].map((end) => target + end).find((path) => existsSync(join(root, path)));

const checkDoors = (file) => {
  for (const { target, line } of importsOf(file)) {
    if (!target?.startsWith('src/') || ground.includes(target)) continue;
    const path = resolve(target) ?? target;
    const owner = ownerOf(path);
    if (owner === ownerOf(file) || file.startsWith(`${owner}/`)) continue;
    const door = path === `${target}/index.ts` ? 'index' : target.split('/').at(-1);
    const isOpen = doors.includes(door) || coreDoors[target]?.includes(file.split('/')[1]);
    if (!isOpen) report(file, line, `imports past the doors of ${owner}: ${target}`);
  }
};

const floorOf = (path) => floors.indexOf(path.split('/')[1]);
const roomOf = (path) => rooms.indexOf(/^src\/execution\/placement\/(.+)\//.exec(path)?.[1]);

const checkFloors = (file) => {
  if (floorOf(file) < 0) return report(file, 1, 'stands on no floor');
  for (const { target, onlyTypes, line } of importsOf(file)) {
    if (!target?.startsWith('src/') || (onlyTypes && typeTables.includes(file))) continue;
    if (floorOf(target) > floorOf(file)) report(file, line, `imports from a higher floor: ${target}`);
    if (roomOf(file) >= 0 && roomOf(target) > roomOf(file))
      report(file, line, `imports from a later room: ${target}`);
  }
};

const checkKeys = (file) => {
  if (/\/(keys|storedKeys)\.ts$/.test(file)) return;
  const text = readFileSync(join(root, file), 'utf8');
  for (const { index } of handSpelledKeys.flatMap((spelling) => [...text.matchAll(spelling)]))
    report(file, text.slice(0, index).split('\n').length, 'spells a key by hand');
};

/** Follows what a program loads and reports the first way into a page's code. */
const checkWithoutPages = (program) => {
  const seen = new Set();
  const visit = (file, road) => {
    if (seen.has(file)) return;
    seen.add(file);
    for (const { name, target, onlyTypes, line } of importsOf(file)) {
      if (onlyTypes) continue;
      const next = target && resolve(target);
      const isPageCode =
        /^(react|react-dom|@mui|notistack)\b/.test(name) || /\/page\.ts$|\.tsx$/.test(next ?? '');
      if (isPageCode)
        report(file, line, `brings page code into ${program}: ${name} (${[...road, file].join(' > ')})`);
      else if (next) visit(next, [...road, file]);
    }
  };
  visit(program, []);
};

for (const file of listFiles('src').filter((path) => !isTestCode(path))) {
  checkFloors(file);
  checkDoors(file);
  checkKeys(file);
}
for (const program of nodePrograms) checkWithoutPages(program);

for (const fault of faults) console.error(fault);
if (faults.length > 0) process.exit(1);
