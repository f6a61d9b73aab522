// What the features currently want from relays.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import type { WireInput, WireSpec } from './types.ts';
import { compileWireSpec } from './wire-spec.ts';

const inputsOf = new Map<string, readonly WireInput[]>();
const changes = new Listeners();
let spec: WireSpec = compileWireSpec([]);

/** Replaces the previous inputs of a feature. An empty list removes them. */
export function setWireInputs(feature: string, inputs: readonly WireInput[]): void {
  if (inputs.length > 0) inputsOf.set(feature, inputs);
  else inputsOf.delete(feature);
  // Sorted by name, so that the order of the calls doesn't matter.
  const features = [...inputsOf].toSorted(([a], [b]) => (a < b ? -1 : 1));
  const next = compileWireSpec(features.flatMap(([, wanted]) => wanted));
  if (next.sig === spec.sig) return;
  spec = next;
  changes.notify();
}

export const getWireSpec = (): WireSpec => spec;
export const onWireSpecChange = (listener: () => void): Release => changes.subscribe(listener);
