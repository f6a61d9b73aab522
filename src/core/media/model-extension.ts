import { modelMimeForExtension } from './file-types.ts';

const MODEL_EXTENSIONS = ['glb', 'gltf', 'stl', 'obj', 'ply', '3mf', 'fbx', 'dae'];

/** "glb", "stl" and the like, from the MIME type or else the name of a 3D model. */
export function modelExtensionOf(mime: string | undefined, nameOrUrl = ''): string | undefined {
  const type = mime?.trim().toLowerCase();
  const extension = /\.(\w+)(?:[?#].*)?$/s.exec(nameOrUrl)?.[1]?.toLowerCase();
  return (
    MODEL_EXTENSIONS.find((each) => modelMimeForExtension(each) === type) ??
    MODEL_EXTENSIONS.find((each) => each === extension)
  );
}
