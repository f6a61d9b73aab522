// A command in the timeline leads into the composer, which stands elsewhere on the page.
import { useEffect, useEffectEvent } from 'react';

type CommandListener = (name: string) => void;

const listeners = new Set<CommandListener>();

/** False when no composer has heard it. */
export function announceCommandClick(name: string): boolean {
  for (const listener of listeners) listener(name);
  return listeners.size > 0;
}

export function useCommandClickListener(listener: CommandListener): void {
  const onCommand = useEffectEvent(listener);
  useEffect(() => {
    const own: CommandListener = (name) => onCommand(name);
    listeners.add(own);
    return () => void listeners.delete(own);
  }, []);
}
