import { useEffect, useState } from 'react';

/**
 * A setting that the desktop shell stores; undefined until the shell has answered, or if it has no such setting. A
 * change is shown immediately, and then replaced by the shell's answer.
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
