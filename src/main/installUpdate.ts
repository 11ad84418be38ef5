import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { unzipSync } from 'fflate';

/**
 * Replaces the program's files by those of the archive, and leaves all others, such as the settings. If one file cannot
 * be replaced, the earlier ones are put back, so that the program is never a mixture of two versions.
 */
export const installUpdate = (archive: Uint8Array, programFolder: string): void => {
  const unpacked = `${programFolder}.update`;
  const previous = `${programFolder}.previous`;
  remove(unpacked);
  remove(previous);
  unpack(archive, unpacked);

  mkdirSync(previous);
  try {
    for (const name of readdirSync(unpacked)) {
      if (existsSync(join(programFolder, name))) renameSync(join(programFolder, name), join(previous, name));
      renameSync(join(unpacked, name), join(programFolder, name));
    }
  } catch (error) {
    for (const name of readdirSync(previous)) {
      remove(join(programFolder, name));
      renameSync(join(previous, name), join(programFolder, name));
    }
    throw error;
  } finally {
    remove(unpacked);
  }
  remove(previous);
};

const unpack = (archive: Uint8Array, folder: string) => {
  for (const [name, content] of Object.entries(unzipSync(archive))) {
    if (name.endsWith('/')) continue;
    const path = join(folder, name);
    if (!path.startsWith(folder + sep)) throw new Error(`The update has a file outside its folder: ${name}`);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
};

const remove = (path: string) => rmSync(path, { recursive: true, force: true });
