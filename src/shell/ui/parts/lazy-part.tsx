import { lazy, useState, type ComponentType } from 'react';
import { sleep } from '#src/core/clock.ts';
import { declarePart, type Wave } from '#src/core/waves.ts';
import { loadLaterTexts } from '#src/i18n/catalogs.ts';
import { isServerThere, serverMayBeBack, withStaleChunkReload } from './stale-build.ts';

export interface LazyPart<Props> {
  (props: Props): React.ReactNode;
  /** Loads it before it is needed; it then draws without a moment of waiting. A failure is met again at its use. */
  preload(): void;
  /** Also preloads it, and says when it is there or has failed. */
  whenLoaded(): Promise<void>;
}

/** React asks at once again for what has failed; only what is used later is a new try. */
const RETRY_AFTER_MS = 1_000;

/** A component whose code comes with its wave, or at its first use if that is earlier. It stands inside a `Suspense`. */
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
          // A page that has lost its network goes on with what it has. The rest comes when it can.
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
    // What it has begun with stays, or everything inside would start anew.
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

/** For the link or button that leads to a part: its code is on its way before the press. */
export const wayTo = ({ preload }: Pick<LazyPart<object>, 'preload'>) => ({
  onPointerEnter: preload,
  onFocus: preload,
});
