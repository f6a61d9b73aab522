// What the features want from relays at the moment.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import type { WireInput, WireSpec } from './types.ts';
import { compileWireSpec } from './wire-spec.ts';

const inputsOf = new Map<string, readonly WireInput[]>();
const changes = new Listeners();
let spec: WireSpec = compileWireSpec([]);

/** Replaces what the feature of this name has asked for before. An empty list asks for nothing more. */
export function setWireInputs(feature: string, inputs: readonly WireInput[]): void {
  if (inputs.length > 0) inputsOf.set(feature, inputs);
  else inputsOf.delete(feature);
  // In the order of their names, so that it doesn't matter who came first.
  const features = [...inputsOf].toSorted(([a], [b]) => (a < b ? -1 : 1));
  const next = compileWireSpec(features.flatMap(([, wanted]) => wanted));
  if (next.sig === spec.sig) return;
  spec = next;
  changes.notify();
}

export const getWireSpec = (): WireSpec => spec;
export const onWireSpecChange = (listener: () => void): Release => changes.subscribe(listener);
