// Pressing a command in the timeline notifies the composer, which is elsewhere on the page.
import { useEffect, useEffectEvent } from 'react';
import { Listeners } from '#src/core/listeners.ts';

const clicks = new Listeners<[name: string]>();

/** Returns false if no composer was listening. */
export function announceCommandClick(name: string): boolean {
  clicks.notify(name);
  return clicks.size > 0;
}

export function useCommandClickListener(listener: (name: string) => void): void {
  const onCommand = useEffectEvent(listener);
  useEffect(() => clicks.subscribe((name) => onCommand(name)), []);
}
