import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import type { ParsedModel } from './parse-model.ts';
import { endRenderer, stageModel, startRenderer } from './stage-model.ts';
import { createModelTurner } from './turn-model.ts';

const MAX_PIXEL_RATIO = 2;
const KEY_STEP = Math.PI / 12;
const KEY_TURNS: Readonly<Record<string, readonly [yaw: number, pitch: number]>> = {
  ArrowLeft: [-KEY_STEP, 0],
  ArrowRight: [KEY_STEP, 0],
  ArrowUp: [0, -KEY_STEP],
  ArrowDown: [0, KEY_STEP],
};
const KEY_ZOOMS: Readonly<Record<string, number>> = { '+': 1 / 1.2, '=': 1 / 1.2, '-': 1.2 };

/**
 * Shows the model in the element, where it can be turned and zoomed, until the returned function is called. Throws
 * without WebGL.
 */
export function watchModel(container: HTMLElement, { model, release }: ParsedModel, extension: string): Release {
  const size = () => ({ width: container.clientWidth || 400, height: container.clientHeight || 300 });
  const renderer = startRenderer({ ...size(), pixelRatio: Math.min(devicePixelRatio, MAX_PIXEL_RATIO) });
  const canvas = renderer.domElement;
  const staged = stageModel(model, extension, renderer, size().width / size().height);
  const { camera, scene, radius } = staged;
  const controls = new OrbitControls(camera, canvas);
  controls.enableRotate = false;
  controls.enablePan = false;
  controls.enableDamping = true;
  controls.minDistance = radius * 0.2;
  controls.maxDistance = radius * 20;
  const turner = createModelTurner(staged, { isCalm: isReducedMotion(), widthPx: () => canvas.clientWidth });

  const stop = new AbortController();
  const on = <Name extends keyof HTMLElementEventMap>(name: Name, act: (event: HTMLElementEventMap[Name]) => void) =>
    canvas.addEventListener(name, act, { signal: stop.signal });
  on('pointerdown', (event) => {
    canvas.setPointerCapture(event.pointerId);
    turner.down(event);
  });
  on('pointermove', (event) => turner.move(event));
  on('pointerup', (event) => turner.up(event));
  on('pointercancel', (event) => turner.up(event));
  on('keydown', (event) => {
    const turn = KEY_TURNS[event.key];
    const zoom = KEY_ZOOMS[event.key];
    if (turn) turner.turnBy(...turn, event.timeStamp);
    else if (zoom) camera.position.multiplyScalar(zoom);
    else if (event.key === 'Home') turner.goHome(event.timeStamp);
    else return;
    if (zoom) turner.touch(event.timeStamp);
    event.preventDefault();
    event.stopPropagation();
  });
  controls.addEventListener('start', () => turner.touch(performance.now()));
  controls.addEventListener('end', () => turner.touch(performance.now()));

  const resize = new ResizeObserver(() => {
    const { clientWidth, clientHeight } = container;
    if (!clientWidth || !clientHeight) return;
    camera.aspect = clientWidth / clientHeight;
    camera.updateProjectionMatrix();
    renderer.setSize(clientWidth, clientHeight);
  });
  let lastMs = performance.now();
  renderer.setAnimationLoop((nowMs) => {
    turner.step((nowMs - lastMs) / 1000, nowMs);
    lastMs = nowMs;
    controls.update();
    renderer.render(scene, camera);
  });
  canvas.tabIndex = 0;
  container.append(canvas);
  resize.observe(container);
  return () => {
    stop.abort();
    resize.disconnect();
    renderer.setAnimationLoop(null);
    controls.dispose();
    staged.dispose();
    endRenderer(renderer);
    canvas.remove();
    release();
  };
}
