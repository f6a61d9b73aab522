import { expect, test } from 'vitest';
import { planHome, type HomeFacts, type HomePlan } from './plan-home.ts';

const CHAT = '/c/community/main';
const FACTS: HomeFacts = { mainChat: CHAT, isSignedIn: true, isSigningUp: false, isOnline: true, dmsDisabled: false };

test.each<[string, Partial<HomeFacts>, HomePlan]>([
  ['the main chat', {}, { to: CHAT }],
  ['the main chat, offline too', { isOnline: false }, { to: CHAT }],
  ['messages without a community', { mainChat: undefined }, { to: '/dm' }],
  ['the directory when messages are off too', { dmsDisabled: true, mainChat: undefined }, { to: '/discover' }],
  ['the signed-out screen', { isSignedIn: false }, { show: 'signed-out' }],
  ['the rest of a sign-up', { isSigningUp: true }, { show: 'signed-out' }],
  ['a splash until the launch is known', { launch: 'unknown' }, { show: 'splash' }],
  ['nothing until the launch is known', { launch: 'unknown', isSignedIn: false }, { show: 'blank' }],
  ['what the phone was asked to open', { launch: { route: '/dm/x' } }, { to: '/dm/x' }],
  ['the mesh without a network', { isOnline: false, mesh: 'available' }, { to: '/mesh' }],
  ['a splash until the mesh is known', { isOnline: false, mesh: 'unknown' }, { show: 'splash' }],
])('"/" leads to %s', (_, facts, plan) => {
  expect(planHome({ ...FACTS, ...facts })).toEqual(plan);
});
