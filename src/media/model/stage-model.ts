// Puts a 3D model into even light, in the centre of the image and as large as it fits.
import {
  ACESFilmicToneMapping,
  Box3,
  DirectionalLight,
  Group,
  HemisphereLight,
  Line,
  type Material,
  Mesh,
  type Object3D,
  PerspectiveCamera,
  PMREMGenerator,
  Points,
  PointsMaterial,
  Scene,
  Sphere,
  Texture,
  Vector3,
  WebGLRenderer,
} from 'three';
import { RoomEnvironment } from 'three/addons/environments/RoomEnvironment.js';
import type { Release } from '#src/core/contracts/release.ts';

export interface StagedModel {
  readonly scene: Scene;
  readonly camera: PerspectiveCamera;
  /** Contains the model, and is what gets turned. */
  readonly pivot: Group;
  /** Of the sphere around the model. */
  readonly radius: number;
  readonly dispose: Release;
}

const FIELD_OF_VIEW = 35;
const DIRECTION = new Vector3(1, 0.7, 1.2).normalize();
const MARGIN = 1.05;
/** Formats for 3D printers, in which the z axis points up. */
const STANDS_UP_Z = ['stl', '3mf'];

export function stageModel(model: Object3D, extension: string, renderer: WebGLRenderer, aspect: number): StagedModel {
  const scene = new Scene();
  const generator = new PMREMGenerator(renderer);
  const room = new RoomEnvironment();
  const environment = generator.fromScene(room, 0.04);
  room.dispose();
  scene.environment = environment.texture;
  const sun = new DirectionalLight(0xffffff, 1.2);
  sun.position.set(3, 5, 4);
  scene.add(new HemisphereLight(0xffffff, 0x8890a0, 0.6), sun);

  if (STANDS_UP_Z.includes(extension)) model.rotation.x = -Math.PI / 2;
  const pivot = new Group().add(model);
  scene.add(pivot);
  const sphere = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
  const radius = Number.isFinite(sphere.radius) && sphere.radius > 0 ? sphere.radius : 1;
  if (Number.isFinite(sphere.center.length())) model.position.sub(sphere.center);
  model.traverse((part) => {
    if (part instanceof Points && part.material instanceof PointsMaterial) part.material.size = radius / 200;
  });

  const camera = new PerspectiveCamera(FIELD_OF_VIEW, aspect, radius / 100, radius * 100);
  const distance = (radius / Math.sin((FIELD_OF_VIEW / 2 / 180) * Math.PI)) * MARGIN;
  camera.position.copy(DIRECTION).multiplyScalar(distance);
  camera.lookAt(0, 0, 0);
  const dispose = () => {
    environment.dispose();
    generator.dispose();
    scene.traverse(disposePart);
  };
  return { scene, camera, pivot, radius, dispose };
}

export interface RendererOptions {
  readonly width: number;
  readonly height: number;
  readonly pixelRatio?: number;
  /** Needed for taking an image from it. */
  readonly preserveDrawingBuffer?: boolean;
}

/** Browsers allow only a few of them at a time, so each has to be released with `endRenderer`. */
export function startRenderer({ width, height, pixelRatio = 1, preserveDrawingBuffer }: RendererOptions) {
  const renderer = new WebGLRenderer({ antialias: true, alpha: true, preserveDrawingBuffer });
  renderer.setPixelRatio(pixelRatio);
  renderer.setSize(width, height);
  renderer.setClearColor(0x000000, 0);
  renderer.toneMapping = ACESFilmicToneMapping;
  return renderer;
}

export function endRenderer(renderer: WebGLRenderer): void {
  renderer.dispose();
  renderer.forceContextLoss();
}

function disposePart(part: Object3D): void {
  if (!(part instanceof Mesh || part instanceof Points || part instanceof Line)) return;
  part.geometry.dispose();
  for (const material of [part.material].flat() as Material[]) {
    for (const value of Object.values(material)) if (value instanceof Texture) value.dispose();
    material.dispose();
  }
}
