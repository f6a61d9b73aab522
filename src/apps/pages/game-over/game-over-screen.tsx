import { useEffect, type ReactNode } from 'react';
import './game-over.css';
import { GameOverMenu } from './game-over-menu.tsx';
import { startMusic } from './music/start-music.ts';
import { Dove } from './scene/dove.tsx';
import { PixelTitle } from './scene/pixel-title.tsx';
import { WreckScene } from './scene/wreck-scene.tsx';

/** The music starts with the title. */
const TITLE_AFTER_SECS = 4.9;

const SKY = ['wreck-dusk', 'wreck-glow', 'wreck-whiteout'];

export interface GameOverScreenProps {
  /** Why there is nothing else, for screen readers. */
  readonly title: ReactNode;
}

/** Replaces content that the operator has blocked: the logo sinks, a dove arrives, and a menu offers two options. */
export function GameOverScreen({ title }: GameOverScreenProps) {
  useEffect(() => startMusic(TITLE_AFTER_SECS), []);
  return (
    <div className="ostrel-wreck relative isolate h-full min-w-0 flex-1 overflow-hidden">
      {SKY.map((layer) => (
        <div key={layer} aria-hidden className={`pointer-events-none absolute inset-0 ${layer}`} />
      ))}
      {/* A phone in landscape orientation has too little room for all of it. */}
      <div className="relative h-full overflow-x-hidden overflow-y-auto">
        <div className="grid min-h-full content-center justify-items-center gap-6 py-8">
          <div className="wreck-quake relative w-[min(20rem,80vw)]">
            <WreckScene />
            <Dove />
          </div>
          <div role="alert" className="wreck-title relative">
            <h1>
              <span className="sr-only">{title}</span>
              <PixelTitle />
            </h1>
          </div>
          <GameOverMenu />
        </div>
      </div>
    </div>
  );
}
