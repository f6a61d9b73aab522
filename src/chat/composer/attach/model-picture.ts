import { sleep } from '#src/core/clock.ts';
import { modelExtensionOf } from '#src/core/media/model-extension.ts';
import { lazyModule } from '#src/core/waves.ts';
import { replaceExtension } from '#src/media/prepare/replace-extension.ts';

const loadRenderer = lazyModule('elsewhere', () => import('#src/media/model/render-model-preview.ts'));

/** Larger models need too much memory in addition to the upload. */
const MAX_BYTES = 150 * 2 ** 20;
const LIMIT_MS = 30_000;

/** A preview image of a 3D model. `undefined` for other files, and if rendering takes too long. */
export async function pictureOfModel(file: File): Promise<File | undefined> {
  const format = modelExtensionOf(file.type, file.name);
  if (!format || file.size > MAX_BYTES) return undefined;
  const draw = async () => {
    const { renderModelPreview } = await loadRenderer();
    return renderModelPreview(new Uint8Array(await file.arrayBuffer()), format);
  };
  // If the renderer can't be loaded, for instance offline, the file is sent without a preview.
  const picture = await Promise.race([draw().catch(() => undefined), sleep(LIMIT_MS)]);
  return picture ? new File([picture], replaceExtension(file.name, '.png'), { type: 'image/png' }) : undefined;
}
