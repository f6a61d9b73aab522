// Mini-apps are archives that a chat opens in itself. What they are called stands inside them.
import { unzip } from 'fflate';
import { parse } from 'smol-toml';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { webxdcRealtimeTopic } from '#src/core/realtime-topic.ts';

const MANIFEST = 'manifest.toml';
/** An archive can be made to burst. */
const MAX_MANIFEST_BYTES = 65_536;

/** Entries of the file's media tag. */
export async function describeMiniApp(file: File, pubkey: string): Promise<Readonly<Record<string, string>>> {
  const topic = webxdcRealtimeTopic(file.name, pubkey);
  const name = await readMiniAppName(file);
  return { m: WEBXDC_MIME, 'webxdc-topic': topic, webxdc: topic, ...(name && { summary: name }) };
}

/** Nothing when the archive doesn't say, or is none. */
async function readMiniAppName(file: File): Promise<string | undefined> {
  const archive = new Uint8Array(await file.arrayBuffer());
  const manifest = await new Promise<Uint8Array | undefined>((resolve) => {
    const isSmall = ({ name, originalSize }: { name: string; originalSize: number }) =>
      name === MANIFEST && originalSize <= MAX_MANIFEST_BYTES;
    unzip(archive, { filter: isSmall }, (error, files) => resolve(error ? undefined : files[MANIFEST]));
  });
  try {
    const { name } = parse(new TextDecoder().decode(manifest));
    return typeof name === 'string' ? name : undefined;
  } catch {
    return undefined; // It is called like its file.
  }
}
