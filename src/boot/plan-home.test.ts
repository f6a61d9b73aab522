import { expect, test } from 'vitest';
import { planHome, type HomeFacts, type HomePlan } from './plan-home.ts';

const CHAT = '/c/community/main';
const FACTS: HomeFacts = { mainChat: CHAT, isSignedIn: true, isSigningUp: false, isOnline: true, dmsDisabled: false };

test.each<[string, Partial<HomeFacts>, HomePlan]>([
  ['the main chat', {}, { to: CHAT }],
  ['the main chat while offline', { isOnline: false }, { to: CHAT }],
  ['the direct messages without a main chat', { mainChat: undefined }, { to: '/dm' }],
  [
    'the directory without a main chat and direct messages',
    { dmsDisabled: true, mainChat: undefined },
    { to: '/discover' },
  ],
  ['the signed-out screen', { isSignedIn: false }, { show: 'signed-out' }],
  ['the signed-out screen during a sign-up', { isSigningUp: true }, { show: 'signed-out' }],
  ['a splash until the launch route is known', { launch: 'unknown' }, { show: 'splash' }],
  [
    'a blank page until the launch route is known, if signed out',
    { launch: 'unknown', isSignedIn: false },
    { show: 'blank' },
  ],
  ['the route that the phone has launched', { launch: { route: '/dm/x' } }, { to: '/dm/x' }],
  ['the mesh while offline', { isOnline: false, mesh: 'available' }, { to: '/mesh' }],
  ['a splash until the availability of the mesh is known', { isOnline: false, mesh: 'unknown' }, { show: 'splash' }],
])('planHome leads to %s', (_, facts, plan) => {
  expect(planHome({ ...FACTS, ...facts })).toEqual(plan);
});
