import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';

const TEXT = /\.(?:js|css|html)$/;

/** Writes a copy of a built app that looks like its next release: each script and style has a new name. */
export async function writeNextBuild(from: string, to: string): Promise<void> {
  const build = await buildIn(from);
  const next = new Date(Date.parse(build) + 60_000).toISOString();
  const entries = await readdir(from, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile() && !entry.name.endsWith('.map'));
  const parts = new Set(files.filter(({ parentPath }) => parentPath.endsWith('assets')).map(({ name }) => name));
  const rename = (text: string) =>
    text.replaceAll(/[\w.-]+-[\w-]{8}\.\w+/g, (name) => (parts.has(name) ? nextName(name) : name));
  for (const { parentPath, name } of files) {
    const folder = join(to, relative(from, parentPath));
    await mkdir(folder, { recursive: true });
    const bytes = await readFile(join(parentPath, name));
    const content = TEXT.test(name) ? rename(bytes.toString()).replaceAll(build, next) : bytes;
    await writeFile(join(folder, rename(name)), content);
  }
}

/** The build that a folder's page names. */
export async function buildIn(folder: string): Promise<string> {
  const build = /name="build" content="([^"]+)"/.exec(await readFile(join(folder, 'index.html'), 'utf8'))?.[1];
  if (!build) throw new Error(`${folder} holds no build`);
  return build;
}

/** Replaces a character of the hash with the next letter of the alphabet. */
const nextName = (name: string): string =>
  name.replace(/.(?=.{3}\.\w+$)/, (sign) => (/[a-y]/.test(sign) ? String.fromCharCode(sign.charCodeAt(0) + 1) : 'a'));
