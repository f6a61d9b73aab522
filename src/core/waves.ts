// Determines when lazily loaded code is loaded. Each part names its wave where it is declared, and the build splits its
// files accordingly.

export type Wave =
  /** Immediately, for users who aren't signed in. */
  | 'sign-in'
  /** Immediately: what renders the open conversation and its text box, and what sends a text. */
  | 'reading'
  /** While the conversation is being rendered: what receives the next messages. */
  | 'following'
  /**
   * Automatically, once the conversation is on the screen: everything that can be done on the open page, also offline.
   */
  | 'page'
  /** When it is opened, or when pointer or focus comes near its link. */
  | 'elsewhere';

export type LoadPart = () => Promise<unknown>;

let pageParts: LoadPart[] = [];

export function declarePart(wave: Wave, load: LoadPart): void {
  if (wave === 'page') pageParts.push(load);
}

/** Returns the parts of the page that haven't been returned yet. Code that has just loaded may have declared more. */
export function takePageParts(): readonly LoadPart[] {
  const parts = pageParts;
  pageParts = [];
  return parts;
}

export interface LazyModule<Module> {
  /** Loads the module when it is needed now. If a newer release has removed its file, the page reloads. */
  (): Promise<Module>;
  /** Loads the module in advance. A failure is handled when the module is used. */
  readonly ahead: () => Promise<Module>;
}

/** A module that loads with its wave, or at its first use if that is earlier. */
export function lazyModule<Module>(wave: Wave, load: () => Promise<Module>): LazyModule<Module> {
  declarePart(wave, load);
  return Object.assign(() => loadNeeded(load), { ahead: load });
}

type LoadNeeded = <Module>(load: () => Promise<Module>) => Promise<Module>;

let loadNeeded: LoadNeeded = (load) => load();

/** Pages handle missing files; workers just get the error. */
export function setNeededLoader(next: LoadNeeded): void {
  loadNeeded = next;
}
