import type { Release } from '../contracts/release.ts';
import type { DesktopShellBridge } from './types.ts';

type Members = Required<DesktopShellBridge>;
/** The names of the members that return `Result`. */
type MembersThatGive<Result> = {
  [Name in keyof Members]: Members[Name] extends (...args: never[]) => Result ? Name : never;
}[keyof Members];
type Listenable = MembersThatGive<Release>;
type Askable = MembersThatGive<Promise<unknown>>;
type Notifiable = Exclude<MembersThatGive<void>, Listenable | Askable>;

export const getDesktopShell = (): DesktopShellBridge | undefined =>
  (globalThis as { sarvikDesktop?: DesktopShellBridge }).sarvikDesktop ?? undefined;

export const isDesktopShell = (): boolean => getDesktopShell()?.isDesktop === true;

/** The shell's answer; null when there is no shell, when it lacks the member or when the call fails. */
export async function askDesktop<Name extends Askable>(
  name: Name,
  args: Parameters<Members[Name]>,
  onFailure?: (error: unknown) => void,
): Promise<Awaited<ReturnType<Members[Name]>> | null> {
  try {
    const answer = (await call(name, args)) as Awaited<ReturnType<Members[Name]>> | undefined;
    return answer ?? null;
  } catch (error) {
    onFailure?.(error);
    return null;
  }
}

/** Calls a member of the shell that has no result. */
export function notifyDesktop<Name extends Notifiable>(name: Name, ...args: Parameters<Members[Name]>): void {
  try {
    call(name, args);
  } catch {
    // Best effort: the app works the same without it.
  }
}

export function listenToDesktop<Name extends Listenable>(name: Name, ...args: Parameters<Members[Name]>): Release {
  try {
    const release = call(name, args);
    if (typeof release === 'function') return release as Release;
  } catch {
    // Treated as if the shell lacked the event.
  }
  return () => {};
}

function call(name: keyof Members, args: readonly unknown[]): unknown {
  const shell = getDesktopShell();
  const member = shell?.[name];
  return typeof member === 'function' ? Reflect.apply(member, shell, args) : undefined;
}
