import { expect, test, vi } from 'vitest';
import { bytesToBase64 } from '#src/core/base64.ts';
import { renderModelPreview } from './render-model-preview.ts';

const CORNERS = [0, 0, 0, 10, 0, 0, 0, 10, 0, 0, 0, 10];
const FACES = [0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3];
const lines = (numbers: readonly number[], before: string, plus = 0) =>
  Array.from(
    { length: numbers.length / 3 },
    (_, at) =>
      before +
      numbers
        .slice(at * 3, at * 3 + 3)
        .map((each) => each + plus)
        .join(' '),
  );

const stl = () =>
  `solid x\n${lines(FACES, '')
    .map((face) => {
      const vertices = face
        .split(' ')
        .map((corner) => `vertex ${CORNERS.slice(+corner * 3, +corner * 3 + 3).join(' ')}`);
      return `facet normal 0 0 0\nouter loop\n${vertices.join('\n')}\nendloop\nendfacet`;
    })
    .join('\n')}\nendsolid x`;
const ply = (faces: readonly number[]) =>
  [
    'ply\nformat ascii 1.0\nelement vertex 4\nproperty float x\nproperty float y\nproperty float z',
    `element face ${faces.length / 3}\nproperty list uchar int vertex_indices\nend_header`,
    ...lines(CORNERS, ''),
    ...lines(faces, '3 '),
  ].join('\n');
const obj = () => ['mtllib spy.mtl', ...lines(CORNERS, 'v '), ...lines(FACES, 'f ', 1)].join('\n');

/** Its texture is on the web, its shape in the file. */
function gltf(): string {
  const data = new Uint8Array([
    ...new Uint8Array(Float32Array.from(CORNERS).buffer),
    ...new Uint8Array(Uint16Array.from(FACES).buffer),
  ]);
  return JSON.stringify({
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1, material: 0 }] }],
    materials: [{ pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0 } }],
    textures: [{ source: 0 }],
    images: [{ uri: 'https://spy.example/seen.png' }],
    buffers: [{ uri: `data:application/octet-stream;base64,${bytesToBase64(data)}`, byteLength: data.length }],
    bufferViews: [
      { buffer: 0, byteOffset: 0, byteLength: 48 },
      { buffer: 0, byteOffset: 48, byteLength: 24 },
    ],
    accessors: [
      { bufferView: 0, componentType: 5126, count: 4, type: 'VEC3', min: [0, 0, 0], max: [10, 10, 10] },
      { bufferView: 1, componentType: 5123, count: 12, type: 'SCALAR' },
    ],
  });
}

/** How much of the image the model covers, and how bright it is there, both from 0 to 1. */
async function measure(picture: Blob): Promise<{ readonly covered: number; readonly brightness: number }> {
  const bitmap = await createImageBitmap(picture);
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  const { data } = context.getImageData(0, 0, bitmap.width, bitmap.height);
  let [count, light] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue;
    count++;
    light += data[at]! / 255;
  }
  return { covered: count / (data.length / 4), brightness: light / count };
}

test.each([
  ['stl', stl()],
  ['ply', ply(FACES)],
  ['obj', obj()],
  ['gltf', gltf()],
])(
  'renderModelPreview renders a model in the format %s bright enough, without network requests',
  async (format, text) => {
    const fetched = vi.spyOn(globalThis, 'fetch');
    const picture = await renderModelPreview(new TextEncoder().encode(text), format, 120, 90);
    const { covered, brightness } = await measure(picture!);
    expect(covered).toBeGreaterThan(0.1);
    expect(brightness).toBeGreaterThan(0.2);
    const asked = fetched.mock.calls.map(([input]) => (input instanceof Request ? input.url : String(input)));
    expect(asked.filter((url) => !url.startsWith('blob:'))).toEqual([]);
    fetched.mockRestore();
  },
);

test('renderModelPreview renders a point cloud, and returns undefined for a damaged model', async () => {
  const points = await renderModelPreview(new TextEncoder().encode(ply([])), 'ply', 400, 300);
  expect((await measure(points!)).covered).toBeGreaterThan(0);
  expect(await renderModelPreview(new Uint8Array([1, 2, 3]), 'glb')).toBeUndefined();
});
