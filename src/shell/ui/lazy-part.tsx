import { lazy, useState, type ComponentType } from 'react';
import { withStaleChunkReload } from './stale-build.ts';

export interface LazyPart<Props> {
  (props: Props): React.ReactNode;
  /** Loads it before it is needed; it then draws without a moment of waiting. A failure is met again at its use. */
  preload(): void;
}

/** A component whose code is loaded at its first use. It stands inside a `Suspense`. */
export function lazyPart<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyPart<Props> {
  let loaded: ComponentType<Props> | undefined;
  const keep = async () => (loaded ??= await load());
  const Waiting = lazy(withStaleChunkReload(async () => ({ default: await keep() })));

  function Part(props: Props) {
    // What it has begun with stays, or everything inside would start anew.
    const [Component] = useState<ComponentType<Props>>(() => loaded ?? (Waiting as unknown as ComponentType<Props>));
    return <Component {...props} />;
  }
  Part.preload = () => void keep().catch(() => {});
  return Part;
}
