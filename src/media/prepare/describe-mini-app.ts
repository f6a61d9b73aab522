// Mini-apps are archives that run inside a chat. They contain their own name.
import { unzip } from 'fflate';
import { parse } from 'smol-toml';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { webxdcRealtimeTopic } from '#src/core/realtime-topic.ts';

const MANIFEST = 'manifest.toml';
/** Protects against decompression bombs. */
const MAX_MANIFEST_BYTES = 65_536;

/** Entries for the file's media tag. */
export async function describeMiniApp(file: File, pubkey: string): Promise<Readonly<Record<string, string>>> {
  const topic = webxdcRealtimeTopic(file.name, pubkey);
  const name = await readMiniAppName(file);
  return { m: WEBXDC_MIME, 'webxdc-topic': topic, webxdc: topic, ...(name && { summary: name }) };
}

/** Undefined if there is none, or if the archive is invalid. */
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
    return undefined; // The file name is shown instead.
  }
}
