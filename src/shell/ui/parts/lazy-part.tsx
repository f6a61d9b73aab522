import { lazy, useState, type ComponentType } from 'react';
import { sleep } from '#src/core/clock.ts';
import { declarePart, type Wave } from '#src/core/waves.ts';
import { loadLaterTexts } from '#src/i18n/catalogs.ts';
import { isServerThere, serverMayBeBack, withStaleChunkReload } from './stale-build.ts';

export interface LazyPart<Props> {
  (props: Props): React.ReactNode;
  /** Loads the part in advance, so that it then renders without delay. Errors are only reported when it is used. */
  preload(): void;
  /** Loads the part in advance. Resolves when it has loaded or failed. */
  whenLoaded(): Promise<void>;
}

/** React immediately renders a failed component again. Only later uses count as a new attempt. */
const RETRY_AFTER_MS = 1_000;

/**
 * A component whose code loads with its wave, or when it is first used if that is earlier. Must be inside a `Suspense`.
 */
export function lazyPart<Props extends object>(wave: Wave, load: () => Promise<ComponentType<Props>>): LazyPart<Props> {
  let loaded: ComponentType<Props> | undefined;
  const comesLater = wave === 'page' || wave === 'elsewhere';
  const loadWorded = async () => {
    const [component] = await Promise.all([load(), comesLater && loadLaterTexts()]);
    return component;
  };
  const keep = async () => (loaded ??= await loadWorded());
  declarePart(wave, keep);
  const loadOnce = withStaleChunkReload(keep);
  const wait = () =>
    lazy(async () => {
      while (true) {
        try {
          return { default: await loadOnce() };
        } catch (error) {
          // If the network is lost, waits until the server can be reached instead of failing.
          if (await isServerThere(error)) {
            void sleep(RETRY_AFTER_MS).then(() => (Waiting = wait()));
            throw error;
          }
          await serverMayBeBack();
        }
      }
    });
  let Waiting = wait();

  function Part(props: Props) {
    // An instance keeps the component type with which it was mounted; changing it would remount everything inside.
    const [Component] = useState<ComponentType<Props>>(() => loaded ?? (Waiting as unknown as ComponentType<Props>));
    return <Component {...props} />;
  }
  Part.whenLoaded = () =>
    keep().then(
      () => {},
      () => {},
    );
  Part.preload = () => void Part.whenLoaded();
  return Part;
}

/** Props for a link or button that leads to a part: loads the code on hover or focus. */
export const wayTo = ({ preload }: Pick<LazyPart<object>, 'preload'>) => ({
  onPointerEnter: preload,
  onFocus: preload,
});
