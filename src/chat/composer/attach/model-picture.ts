import { sleep } from '#src/core/clock.ts';
import { modelExtensionOf } from '#src/core/media/model-extension.ts';
import { lazyModule } from '#src/core/waves.ts';
import { replaceExtension } from '#src/media/prepare/replace-extension.ts';

const loadRenderer = lazyModule('elsewhere', () => import('#src/media/model/render-model-preview.ts'));

/** Larger ones take too much of the device's memory beside what their upload needs. */
const MAX_BYTES = 150 * 2 ** 20;
const LIMIT_MS = 30_000;

/** A picture of a 3D model. Nothing for any other file, and for a model that can't be drawn in time. */
export async function pictureOfModel(file: File): Promise<File | undefined> {
  const format = modelExtensionOf(file.type, file.name);
  if (!format || file.size > MAX_BYTES) return undefined;
  const draw = async () => {
    const { renderModelPreview } = await loadRenderer();
    return renderModelPreview(new Uint8Array(await file.arrayBuffer()), format);
  };
  // Its code may not come without a network, and the file goes without a picture then.
  const picture = await Promise.race([draw().catch(() => undefined), sleep(LIMIT_MS)]);
  return picture ? new File([picture], replaceExtension(file.name, '.png'), { type: 'image/png' }) : undefined;
}
