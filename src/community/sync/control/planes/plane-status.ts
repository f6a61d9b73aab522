// The results of the last reads, for code that has to know whether everything was read.
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { controlScopeNames, guestbookScopeNames, type ReadCommunity } from './plane-scope.ts';

export interface ControlStatus {
  readonly isReached: boolean;
  readonly isTruncated: boolean;
  readonly junkCount: number;
}

const controls = new Map<string, ControlStatus>();
/** For guestbooks and similar streams: whether the last walk was completed. */
const walks = new Map<string, boolean>();
/** Communities under one root for which no relay has returned any control entries since the device asked for the first. */
const withoutControl = new Set<string>();
/**
 * Whether a relay shows this account any control entries. Only staff have the key that signs them, so a relay that shows
 * events only to their authors sends other members nothing.
 */
const showsEntries = new Map<string, boolean>();
/** Relays that didn't answer the last request for control entries. */
const silent = new Set<string>();
const listeners = new Listeners();
let version = 0;

export const subscribePlaneStatus = (listener: () => void): Release => listeners.subscribe(listener);
/** Increases with every change. */
export const planeStatusVersion = (): number => version;

/** Whether any relay has more control entries than were read. */
export const isControlPlaneTruncated = (community: ReadCommunity): boolean =>
  controlsOf(community).some(({ isTruncated }) => isTruncated);

const controlPlaneReach = (community: ReadCommunity): { readonly reached: number; readonly total: number } => ({
  reached: controlsOf(community).filter(({ isReached }) => isReached).length,
  total: community.relays.length,
});

/** Whether more than half of the relays have answered. */
export function hasControlPlaneQuorum(community: ReadCommunity): boolean {
  const { reached, total } = controlPlaneReach(community);
  return total > 0 && reached >= quorumOf(total);
}

export const quorumOf = (relayCount: number): number => Math.floor(relayCount / 2) + 1;

export const isControlPlaneReachedAnywhere = (community: ReadCommunity): boolean =>
  controlPlaneReach(community).reached > 0;

export const isControlPlaneReachedOn = (community: ReadCommunity, relay: RelayUrl): boolean =>
  controlPlaneReach({ ...community, relays: [relay] }).reached > 0;

/** The largest number of undecryptable wraps that any relay has among the control entries. */
export const controlPlaneJunkCount = (community: ReadCommunity): number =>
  Math.max(0, ...controlsOf(community).map(({ junkCount }) => junkCount));

/** `unread`: the number of relays whose guestbook wasn't read completely. */
export function guestbookPlaneStatus(community: ReadCommunity): { readonly answered: number; readonly unread: number } {
  const finished = guestbookScopeNames(community).flatMap((scope) => walks.get(scope) ?? []);
  return { answered: finished.length, unread: finished.filter((isFinished) => !isFinished).length };
}

export const isControlMissing = (scope: string): boolean => withoutControl.has(communityIn(scope));

export function noteControlMissing(scope: string, isMissing: boolean): void {
  if (isMissing) withoutControl.add(communityIn(scope));
  else withoutControl.delete(communityIn(scope));
}

/** `undefined` until the relay has been asked for any of them. */
export const showsControl = (scope: string): boolean | undefined => showsEntries.get(scope);

/** Whether any relay that still answers has shown this account control entries. */
export const isControlShown = (community: ReadCommunity): boolean =>
  controlScopeNames(community).some((scope) => showsEntries.get(scope) && !silent.has(scope));

/** Whether no relay can tell this account what has changed: each is silent or doesn't show it any control entries. */
export function isControlHidden(community: ReadCommunity): boolean {
  const scopes = controlScopeNames(community);
  return scopes.length > 0 && scopes.every((scope) => silent.has(scope) || showsEntries.get(scope) === false);
}

/** `isShown`: `undefined` if the answer was only about the latest entries. */
export function noteControlAnswer(scope: string, isShown: boolean | undefined): void {
  silent.delete(scope);
  if (isShown !== undefined) showsEntries.set(scope, isShown);
  changed();
}

export function noteControlSilent(scope: string): void {
  silent.add(scope);
  changed();
}

/** Without the relay. */
const communityIn = (scope: string): string => scope.slice(0, scope.indexOf('|'));

export function setControlStatus(scope: string, status: ControlStatus | undefined): void {
  if (status) controls.set(scope, status);
  else controls.delete(scope);
  changed();
}

export function setWalkStatus(scope: string, isFinished: boolean | undefined): void {
  if (isFinished === undefined) walks.delete(scope);
  else walks.set(scope, isFinished);
  changed();
}

export function resetPlaneStatus(): void {
  controls.clear();
  walks.clear();
  withoutControl.clear();
  showsEntries.clear();
  silent.clear();
  changed();
}

const controlsOf = (community: ReadCommunity): ControlStatus[] =>
  controlScopeNames(community).flatMap((scope) => controls.get(scope) ?? []);

function changed(): void {
  version++;
  listeners.notify();
}
