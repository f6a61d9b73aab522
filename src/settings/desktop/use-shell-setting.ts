import { useEffect, useState } from 'react';

/**
 * A setting that the desktop shell keeps; undefined until it has answered, and where it has no such setting. A change
 * shows at once and gives way to what the shell makes of it.
 */
export function useShellSetting<State>(read: () => Promise<State | null>) {
  const [state, setState] = useState<State>();
  useEffect(() => {
    let isWanted = true;
    void read().then((answer) => isWanted && setState(answer ?? undefined));
    return () => {
      isWanted = false;
    };
  }, [read]);
  const change = async (expected: State, write: Promise<State | null>) => {
    setState(expected);
    const answer = await write;
    if (answer) setState(answer);
  };
  return [state, change] as const;
}
