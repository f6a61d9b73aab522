// How a 3D model moves: slowly by itself, with pointers and keys, and back to its first position after a while.
import { type Camera, type Group, Vector3 } from 'three';

export interface TurnedModel {
  readonly pivot: Group;
  readonly camera: Camera;
  readonly radius: number;
}

/** The position in pixels, and the time in milliseconds since the page was opened. */
export interface PointerPlace {
  readonly pointerId: number;
  readonly clientX: number;
  readonly clientY: number;
  readonly timeStamp: number;
}

/** A full turn takes 40 seconds when idle. */
const IDLE_SPEED = (2 * Math.PI) / 40;
const RAMP_SECS = 2;
const MAX_SPEED = 6 * Math.PI;
const GLIDE_SECS = 1.8;
const HOME_AFTER_MS = 5_000;
const AXIS_LOCK_PX = 8;
const DOUBLE_TAP_MS = 350;
const DOUBLE_TAP_PX = 30;
/** If the finger rests longer before it is lifted, the model stops turning. */
const FLICK_MS = 80;
const MAX_FRAME_SECS = 0.1;
const UP = new Vector3(0, 1, 0);

/** Pass it all pointer events, and call `step` for each frame. Angles are in radians, speeds in radians per second. */
export function createModelTurner(
  { pivot, camera, radius }: TurnedModel,
  options: { readonly isCalm: boolean; readonly widthPx: () => number },
) {
  const home = { orientation: pivot.quaternion.clone(), position: camera.position.clone() };
  const pointers = new Map<number, PointerPlace>();
  let mode: 'spin' | 'free' | 'returning' = 'spin';
  let ramp = 1;
  let speed = { yaw: 0, pitch: 0, sampledMs: 0 };
  let usedMs = 0;
  let drag: { readonly from: PointerPlace; axis?: 'x' | 'y' } | undefined;
  let lastTap: PointerPlace | undefined;

  const turn = (yaw: number, pitch: number) => {
    pivot.rotateOnWorldAxis(UP, yaw);
    pivot.rotateOnWorldAxis(new Vector3(1, 0, 0).applyQuaternion(camera.quaternion), pitch);
    pivot.quaternion.normalize();
  };
  const stop = (timeMs: number) => (speed = { yaw: 0, pitch: 0, sampledMs: timeMs });
  const speedNow = () => Math.hypot(speed.yaw, speed.pitch);
  const goHome = (timeMs: number) => {
    stop(timeMs);
    mode = 'returning';
  };
  const touch = (timeMs: number) => {
    mode = 'free';
    usedMs = timeMs;
  };

  return {
    /** Call it when something else has moved the model, such as the wheel. */
    touch,
    goHome,
    turnBy(yaw: number, pitch: number, timeMs: number): void {
      touch(timeMs);
      stop(timeMs);
      turn(yaw, pitch);
    },
    down(place: PointerPlace): void {
      touch(place.timeStamp);
      stop(place.timeStamp);
      pointers.set(place.pointerId, place);
      drag = { from: place };
    },
    move(place: PointerPlace): void {
      const before = pointers.get(place.pointerId);
      if (!before) return;
      pointers.set(place.pointerId, place);
      usedMs = place.timeStamp;
      if (pointers.size > 1 || !drag) return;
      const [dx, dy] = [place.clientX - drag.from.clientX, place.clientY - drag.from.clientY];
      if (!drag.axis) {
        if (Math.hypot(dx, dy) < AXIS_LOCK_PX) return;
        drag.axis = Math.abs(dx) >= Math.abs(dy) ? 'x' : 'y';
      }
      const angle = Math.PI / (options.widthPx() || 400);
      const yaw = drag.axis === 'x' ? (place.clientX - before.clientX) * angle : 0;
      const pitch = drag.axis === 'y' ? (place.clientY - before.clientY) * angle : 0;
      turn(yaw, pitch);
      const secs = Math.max(0.004, (place.timeStamp - speed.sampledMs) / 1000);
      speed = {
        yaw: 0.3 * speed.yaw + (0.7 * yaw) / secs,
        pitch: 0.3 * speed.pitch + (0.7 * pitch) / secs,
        sampledMs: place.timeStamp,
      };
    },
    up(place: PointerPlace): void {
      if (!pointers.delete(place.pointerId)) return;
      usedMs = place.timeStamp;
      const isTap = pointers.size === 0 && !drag?.axis;
      if (pointers.size > 0 || place.timeStamp - speed.sampledMs > FLICK_MS) stop(place.timeStamp);
      const excess = speedNow() / MAX_SPEED;
      if (excess > 1) speed = { ...speed, yaw: speed.yaw / excess, pitch: speed.pitch / excess };
      if (!isTap) return;
      const isSecond =
        lastTap &&
        place.timeStamp - lastTap.timeStamp <= DOUBLE_TAP_MS &&
        Math.hypot(place.clientX - lastTap.clientX, place.clientY - lastTap.clientY) <= DOUBLE_TAP_PX;
      lastTap = isSecond ? undefined : place;
      if (isSecond) goHome(place.timeStamp);
    },
    step(passedSecs: number, nowMs: number): void {
      const secs = Math.min(MAX_FRAME_SECS, passedSecs);
      if (mode === 'returning') {
        const share = 1 - Math.exp(-3 * secs);
        pivot.quaternion.slerp(home.orientation, share);
        camera.position.lerp(home.position, share);
        const isHome =
          pivot.quaternion.angleTo(home.orientation) < 0.001 &&
          camera.position.distanceTo(home.position) < radius * 0.001;
        if (!isHome) return;
        pivot.quaternion.copy(home.orientation);
        camera.position.copy(home.position);
        mode = 'spin';
        ramp = 0;
      } else if (mode === 'spin') {
        if (options.isCalm) return;
        ramp = Math.min(1, ramp + secs / RAMP_SECS);
        turn(ramp * secs * IDLE_SPEED, 0);
      } else if (pointers.size === 0) {
        if (speedNow() > 0) {
          turn(speed.yaw * secs, speed.pitch * secs);
          const rest = Math.exp(-secs / GLIDE_SECS);
          speed = { ...speed, yaw: speed.yaw * rest, pitch: speed.pitch * rest };
          if (speedNow() < 0.01) stop(speed.sampledMs);
        }
        if (nowMs - usedMs > HOME_AFTER_MS && speedNow() < 2 * IDLE_SPEED) goHome(nowMs);
      }
    },
  };
}
