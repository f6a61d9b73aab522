// Reads 3D models. Files that a model refers to are never loaded, because its sender could see who looks at it.
import {
  type BufferGeometry,
  Group,
  LoadingManager,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Points,
  PointsMaterial,
} from 'three';
import type { Release } from '#src/core/contracts/release.ts';
import { base64ToBytes } from '#src/core/base64.ts';

export interface ParsedModel {
  readonly model: Object3D;
  /** Releases the data that was unpacked from the file. */
  readonly release: Release;
}

type Bytes = Uint8Array<ArrayBuffer>;

const PLAIN_COLOR = 0x94a3b8;
const NOWHERE = 'blob:invalid';
/** `stageModel` adapts the size of the points to the model. */
const POINT_SIZE = 0.01;

/** Rejects if the bytes aren't a model of this format. */
export async function parseModel(bytes: Bytes, extension: string): Promise<ParsedModel> {
  const unpacked: string[] = [];
  const release = () => unpacked.forEach((url) => URL.revokeObjectURL(url));
  const manager = new LoadingManager();
  manager.setURLModifier((url) => {
    if (url.startsWith('blob:')) return url;
    const blob = url.startsWith('data:') ? unpackDataUrl(url) : undefined;
    if (!blob) return NOWHERE;
    const address = URL.createObjectURL(blob);
    unpacked.push(address);
    return address;
  });
  try {
    return { model: await read(bytes, extension, manager), release };
  } catch (error) {
    release();
    throw error;
  }
}

async function read(bytes: Bytes, extension: string, manager: LoadingManager): Promise<Object3D> {
  const { buffer } = bytes.byteLength === bytes.buffer.byteLength ? bytes : bytes.slice();
  const text = () => new TextDecoder().decode(bytes);
  switch (extension) {
    case 'glb':
    case 'gltf': {
      const [{ GLTFLoader }, { MeshoptDecoder }] = await Promise.all([
        import('three/addons/loaders/GLTFLoader.js'),
        import('three/addons/libs/meshopt_decoder.module.js'),
      ]);
      const loader = new GLTFLoader(manager).setMeshoptDecoder(MeshoptDecoder);
      return (await loader.parseAsync(buffer, '')).scene;
    }
    case 'stl': {
      const { STLLoader } = await import('three/addons/loaders/STLLoader.js');
      const geometry = new STLLoader(manager).parse(buffer);
      // Many apps write zeros as normals, which would leave the model dark.
      geometry.computeVertexNormals();
      return plainMesh(geometry);
    }
    case 'ply': {
      const { PLYLoader } = await import('three/addons/loaders/PLYLoader.js');
      const geometry = new PLYLoader(manager).parse(buffer);
      if (!geometry.index) return new Points(geometry, pointMaterial(geometry));
      if (!geometry.attributes.normal) geometry.computeVertexNormals();
      return plainMesh(geometry);
    }
    case 'obj': {
      const { OBJLoader } = await import('three/addons/loaders/OBJLoader.js');
      const model = new OBJLoader(manager).parse(text());
      model.traverse((part) => {
        if (part instanceof Mesh) part.material = plainMaterial(part.geometry);
      });
      return model;
    }
    case '3mf': {
      const { ThreeMFLoader } = await import('three/addons/loaders/3MFLoader.js');
      return new ThreeMFLoader(manager).parse(buffer);
    }
    case 'fbx': {
      const { FBXLoader } = await import('three/addons/loaders/FBXLoader.js');
      return new FBXLoader(manager).parse(buffer, '');
    }
    case 'dae': {
      const { ColladaLoader } = await import('three/addons/loaders/ColladaLoader.js');
      const collada = new ColladaLoader(manager).parse(text(), '');
      if (!collada) throw new Error('Unreadable Collada file');
      return new Group().add(collada.scene);
    }
    default:
      throw new Error(`no model: ${extension}`);
  }
}

const plainMesh = (geometry: BufferGeometry): Mesh => new Mesh(geometry, plainMaterial(geometry));

const hasColors = (geometry: BufferGeometry): boolean => geometry.attributes.color !== undefined;

const plainMaterial = (geometry: BufferGeometry): MeshStandardMaterial =>
  new MeshStandardMaterial({
    color: hasColors(geometry) ? 0xffffff : PLAIN_COLOR,
    vertexColors: hasColors(geometry),
    roughness: 0.6,
    metalness: 0.1,
    flatShading: geometry.attributes.normal === undefined,
  });

const pointMaterial = (geometry: BufferGeometry): PointsMaterial =>
  new PointsMaterial({
    size: POINT_SIZE,
    sizeAttenuation: true,
    vertexColors: hasColors(geometry),
    color: hasColors(geometry) ? 0xffffff : PLAIN_COLOR,
  });

function unpackDataUrl(url: string): Blob | undefined {
  const comma = url.indexOf(',');
  const header = url.slice('data:'.length, comma);
  const body = url.slice(comma + 1);
  const type = header.split(';', 1)[0] || 'application/octet-stream';
  try {
    return new Blob([/;base64$/i.test(header) ? base64ToBytes(body) : decodeURIComponent(body)], { type });
  } catch {
    return undefined; // The model is shown without this part.
  }
}
