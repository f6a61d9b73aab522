import { parseModel } from './parse-model.ts';
import { endRenderer, stageModel, startRenderer } from './stage-model.ts';

/** An image of a 3D model on a transparent background. Undefined if it can't be rendered. */
export async function renderModelPreview(
  bytes: Uint8Array<ArrayBuffer>,
  extension: string,
  width = 1200,
  height = 900,
): Promise<Blob | undefined> {
  const releases: (() => void)[] = [];
  try {
    const { model, release } = await parseModel(bytes, extension);
    releases.push(release);
    const renderer = startRenderer({ width, height, preserveDrawingBuffer: true });
    releases.push(() => endRenderer(renderer));
    const staged = stageModel(model, extension, renderer, width / height);
    releases.push(staged.dispose);
    renderer.render(staged.scene, staged.camera);
    return await new Promise((resolve) => renderer.domElement.toBlob((png) => resolve(png ?? undefined), 'image/png'));
  } catch {
    return undefined; // The file is sent without a preview.
  } finally {
    for (const release of releases.toReversed()) release();
  }
}
