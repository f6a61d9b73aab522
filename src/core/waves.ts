// When code is loaded that does not come with the program itself. Each part says its wave where it is declared, and the
// build cuts its files accordingly.

export type Wave =
  /** At once, for somebody without a login. */
  | 'sign-in'
  /** At once: what draws the open conversation and its text box, and what sends a text. */
  | 'reading'
  /** While the conversation is being drawn: what brings the next messages. */
  | 'following'
  /** By itself, as soon as the conversation stands: all that can be done on the open page, without a network too. */
  | 'page'
  /** When it is opened, or somebody comes close to the way there. */
  | 'elsewhere';

export type LoadPart = () => Promise<unknown>;

let pageParts: LoadPart[] = [];

export function declarePart(wave: Wave, load: LoadPart): void {
  if (wave === 'page') pageParts.push(load);
}

/** What belongs to the page and has not been handed out yet. Code that has just come may have declared more. */
export function takePageParts(): readonly LoadPart[] {
  const parts = pageParts;
  pageParts = [];
  return parts;
}

export interface LazyModule<Module> {
  /** For whoever needs it now. Where a release has taken it away, the page loads again. */
  (): Promise<Module>;
  /** For whoever may need it soon: a failure is met again at its use. */
  readonly ahead: () => Promise<Module>;
}

/** A module that comes with its wave, or at its first use if that is earlier. */
export function lazyModule<Module>(wave: Wave, load: () => Promise<Module>): LazyModule<Module> {
  declarePart(wave, load);
  return Object.assign(() => loadNeeded(load), { ahead: load });
}

type LoadNeeded = <Module>(load: () => Promise<Module>) => Promise<Module>;

let loadNeeded: LoadNeeded = (load) => load();

/** Pages know what to do about a part that is missing; workers take the failure. */
export function setNeededLoader(next: LoadNeeded): void {
  loadNeeded = next;
}
