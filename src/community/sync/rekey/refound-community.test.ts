import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { ROOT_SCOPE_HEX, wrapBaseKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveBaseRekeyPseudonymKey, deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import type { RelayScript } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { controlWriteKey } from '../control/wrap-control-edition.ts';
import { encryptForMembers } from './encrypt-for-members.ts';
import { commitmentOf } from './found-next-root.ts';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';
import { actAtOnce } from './key-device.fixture.ts';
import type { RefoundProgress } from './types.ts';
import { withNewRoot } from './with-new-root.ts';

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

test('a member excluded by a re-founding cannot read later messages, and all other members can', async () => {
  const { backRoom, deviceOf, general, members } = harbour;
  const [mod, alice, bob, eve] = [
    await deviceOf('mod'),
    await deviceOf('alice'),
    await deviceOf('bob'),
    await deviceOf('eve'),
  ];
  for (const device of [mod, alice, bob, eve]) await device.join();
  await mod.say(general, 'before');
  await mod.ban(members.eve.pubkey);
  const steps = new Set<string>();
  const signedIn = new Set<string | undefined>();
  mod.beforeSigning = () => void signedIn.add([...steps].at(-1));
  await mod.refound({ exclude: [members.eve.pubkey], onProgress: ({ step }) => steps.add(step) });
  // By then, the change is recorded for a restart, so a signer that refuses can't make it look as if nothing had begun.
  expect([...signedIn]).toContain('rolling');
  expect([...steps]).toEqual(['reading', 'encrypting', 'carrying', 'rolling', 'guestbook', 'channels', 'saving']);
  await mod.say(general, 'after');
  await mod.say(backRoom, 'among us');

  // Only members who didn't receive the new key may take one from another source.
  expect([await alice.wasLeftBehind(), await eve.wasLeftBehind()]).toEqual([false, true]);
  expect([await alice.follow(), await bob.follow(), await eve.follow()]).toEqual(['current', 'current', 'cut']);
  expect([await alice.wasLeftBehind(), await eve.wasLeftBehind()]).toEqual([false, true]);
  expect(await alice.read(general)).toEqual(['after', 'before']);
  expect(await alice.read(backRoom)).toEqual(['among us']);
  expect(await bob.read(general)).toEqual(['after', 'before']);
  expect(await eve.read(general)).toEqual(['before']);
  expect(await eve.read(backRoom)).toEqual([]);
  expect((await alice.state()).channels.size).toBe(2);
});

test('a re-founding that is interrupted at any step continues after a restart', async () => {
  const { backRoom, deviceOf, general, members } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  for (const device of [mod, alice, eve]) await device.join();
  const exclude = [members.eve.pubkey];
  const goDark = () => {
    mod.actLimit = mod.actCount;
  };
  for (const stop of ['encrypting', 'carrying', 'rolling', 'guestbook', 'channels'] as const) {
    eve.enter(mod.community);
    await mod.say(backRoom, `with ${stop}`);
    const before = { epoch: mod.community.rootEpoch, eveReads: await eve.read(backRoom) };
    const stopped = mod.refound({ exclude, onProgress: ({ step }) => step === stop && goDark() });
    await stopped.catch(() => {});
    await mod.reload();

    await mod.follow();
    await mod.refound({ exclude });
    const [word, secret] = [`without ${stop}`, `secret ${stop}`];
    await mod.say(general, word);
    await mod.say(backRoom, secret);
    await alice.follow();
    await eve.follow();
    expect({
      stop,
      epochs: mod.community.rootEpoch - before.epoch,
      eveRead: before.eveReads.includes(`with ${stop}`),
      alice: [(await alice.read(general)).includes(word), (await alice.read(backRoom)).includes(secret)],
      eve: [(await eve.read(general)).includes(word), (await eve.read(backRoom)).includes(secret)],
    }).toEqual({ stop, epochs: 1n, eveRead: true, alice: [true, true], eve: [false, false] });
  }
});

test('a user who joins during a ban does not get the new keys, also if the device restarts', async () => {
  const { deviceOf, general, members } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  for (const device of [mod, alice, eve]) await device.join();
  await mod.ban(members.eve.pubkey);
  // Bob is the banned person under another name.
  const bob = await deviceOf('bob');
  await bob.join();
  const request = { keep: [members.alice.pubkey], onlyKeep: true, exclude: [members.eve.pubkey] };
  const goDark = ({ step }: RefoundProgress) => {
    if (step === 'rolling') mod.actLimit = mod.actCount;
  };
  await mod.refound({ ...request, onProgress: goDark }).catch(() => {});
  await mod.reload();
  await mod.refound({ resumeOnly: true });
  await mod.say(general, 'after');
  for (const device of [alice, bob]) await device.follow();
  expect([mod.community.rootEpoch, await alice.read(general), await bob.read(general)]).toEqual([1n, ['after'], []]);
});

test('two concurrent exclusions end with one root, which neither excluded member has', async () => {
  const { backRoom, deviceOf, general, members } = harbour;
  const [mod, otherMod, alice, bob, eve] = [
    await deviceOf('mod'),
    await deviceOf('otherMod'),
    await deviceOf('alice'),
    await deviceOf('bob'),
    await deviceOf('eve'),
  ];
  for (const device of [mod, otherMod, alice, bob, eve]) await device.join();
  // Neither device knows of the other, so each of the two roots is given to someone who is to be excluded.
  actAtOnce(mod, otherMod);
  await Promise.all([
    mod.refound({ exclude: [members.eve.pubkey] }),
    otherMod.refound({ exclude: [members.bob.pubkey] }),
  ]);
  expect(otherMod.community.root).not.toEqual(mod.community.root);
  // The device whose root lost corrects this without being asked.
  for (let visit = 0; visit < 2; visit++) {
    for (const device of [mod, otherMod]) {
      await device.follow();
      await device.refound({ resumeOnly: true });
    }
  }
  await mod.follow();
  await mod.say(general, 'after');
  await mod.say(backRoom, 'among us');
  for (const device of [otherMod, alice, bob, eve]) await device.follow();

  expect(otherMod.community.root).toEqual(mod.community.root);
  expect(alice.community.root).toEqual(mod.community.root);
  for (const device of [otherMod, alice]) {
    expect(await device.read(general)).toEqual(['after']);
    expect(await device.read(backRoom)).toEqual(['among us']);
  }
  for (const device of [bob, eve]) {
    expect(await device.read(general)).toEqual([]);
    expect(await device.read(backRoom)).toEqual([]);
  }
});

test('a member who received the root of an interrupted re-founding can still be excluded', async () => {
  const { deviceOf, general, members } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  for (const device of [mod, alice, eve]) await device.join();
  const isOut = (progress: RefoundProgress) =>
    progress.step === 'rolling' && progress.done > 0 && progress.done === progress.total;
  const stopped = mod.refound({
    onProgress: (progress) => {
      if (isOut(progress)) mod.actLimit = mod.actCount;
    },
  });
  await expect(stopped).rejects.toThrow('the device is gone');
  await eve.follow();
  expect(eve.community.rootEpoch).toBe(1n);

  await mod.reload();
  await mod.ban(members.eve.pubkey);
  // This first completes the earlier founding, and the device is closed once more in the middle of it.
  const onProgress = ({ step }: RefoundProgress) => {
    if (step === 'guestbook') mod.actLimit = mod.actCount;
  };
  await mod.refound({ exclude: [members.eve.pubkey], onProgress }).catch(() => {});
  await mod.reload();
  const cut = () => mod.refound({ exclude: [members.eve.pubkey] });
  await cut().catch(cut);
  await mod.say(general, 'after');
  await alice.follow();
  expect(await eve.follow()).toBe('cut');
  expect([await alice.read(general), await eve.read(general)]).toEqual([['after'], []]);
});

test.each([
  ['and excludes a member who already has that root', ['eve'], 2n, []],
  ['although it knows fewer members', [], 1n, ['after']],
] as const)('another device completes an interrupted re-founding, %s', async (_, gone, epoch, eveReads) => {
  const { deviceOf, general, members } = harbour;
  const [phone, laptop, alice, eve] = [
    await deviceOf('mod'),
    await deviceOf('mod'),
    await deviceOf('alice'),
    await deviceOf('eve'),
  ];
  for (const device of [phone, alice, eve]) await device.join();
  const crowd = Array.from({ length: 130 }, () => newMember().pubkey);
  const stopped = phone.refound({
    keep: [members.eve.pubkey, ...crowd],
    onProgress: (progress) => {
      if (progress.step === 'rolling' && progress.done > 0) phone.actLimit = phone.actCount;
    },
  });
  await expect(stopped).rejects.toThrow('No relay accepted');

  const exclude = gone.map((name) => members[name].pubkey);
  if (exclude.length > 0) await laptop.ban(...exclude);
  await laptop.refound({ exclude });
  await laptop.say(general, 'after');
  for (const device of [alice, eve]) await device.follow();
  expect(laptop.community.rootEpoch).toBe(epoch);
  expect([await alice.read(general), await eve.read(general)]).toEqual([['after'], eveReads]);
});

test('a re-founding succeeds although a relay is down and the signer refuses once', async () => {
  const { deviceOf, general, members, relays } = harbour;
  const [mod, alice] = [await deviceOf('mod'), await deviceOf('alice')];
  for (const device of [mod, alice]) await device.join();
  relays[2]!.script({ down: true });
  mod.beforeSigning = () => {
    mod.beforeSigning = () => {};
    throw new Error('not now');
  };
  const exclude = [members.eve.pubkey];
  await expect(mod.refound({ exclude })).rejects.toThrow('not now');
  await mod.refound({ exclude });
  await mod.say(general, 'after');
  await alice.follow();
  expect(await alice.read(general)).toEqual(['after']);
});

const TOO_LONG = 4_096;
test.each<[string, RelayScript, number]>([
  ['announce it', { maxChars: TOO_LONG }, 0],
  [
    'only refuse long events',
    { refuseEvents: (event) => (JSON.stringify(event).length > TOO_LONG ? 'invalid: event too large' : undefined) },
    1,
  ],
])(
  'relays with a size limit that %s get the keys in more parts, and staff see a warning',
  async (...row) => {
    const [, script, failedTries] = row;
    const { deviceOf, general, members, relays } = harbour;
    const [alice, bob, eve, mod] = [
      await deviceOf('alice'),
      await deviceOf('bob'),
      await deviceOf('eve'),
      await deviceOf('mod'),
    ];
    for (const device of [alice, bob, eve, mod]) await device.join();
    for (const relay of relays) relay.script(script);
    const titles = new Set<unknown>();
    const { presentToasts } = await import('#src/shell/ui/toasts/toast.ts');
    presentToasts({ show: ({ title }) => void titles.add(title), dismiss: () => {} });

    const exclude = [members.eve.pubkey];
    const texts = relays.map(({ url }) =>
      expect.stringContaining(`${new URL(url).host} can't keep this community's keys`),
    );
    for (let tries = 0; tries < failedTries; tries++) {
      await expect(mod.refound({ exclude })).rejects.toThrow('No relay accepted the new keys.');
      expect([...titles]).toEqual(texts);
    }
    await mod.refound({ exclude });
    expect([...titles]).toEqual(texts);
    await mod.say(general, 'after');
    expect([await alice.follow(), await bob.follow(), await eve.follow()]).toEqual(['current', 'current', 'cut']);
    expect([await alice.read(general), await eve.read(general)]).toEqual([['after'], []]);
  },
  60_000,
);

test('an edition written under the old root by a device without the new root is carried over', async () => {
  const { deviceOf, general } = harbour;
  const [mod, otherMod, alice] = [await deviceOf('mod'), await deviceOf('otherMod'), await deviceOf('alice')];
  for (const device of [mod, otherMod]) await device.join();
  await mod.refound({});
  await otherMod.write(EDITION.channel, parseHex32(general), JSON.stringify({ name: 'quay', private: false }));
  await otherMod.follow();
  expect([await otherMod.carryLate(), await otherMod.carryLate()]).toEqual([1, 0]);

  // A new member has never read anything at the old address.
  alice.enter(mod.community);
  for (const device of [mod, alice]) {
    expect((await device.state()).channels.get(general)?.metadata.name).toBe('quay');
  }
});

test('a member who was offline rejects the keys of a moderator who has since been banned', async () => {
  const { backRoom, deviceOf, general, members } = harbour;
  const [owner, mod, alice] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('alice')];
  for (const device of [owner, mod, alice]) await device.join();
  const known = await alice.state();
  // The moderator has chosen both dates, so they don't show what came first.
  await mod.rekeyChannel({ channelIdHex: backRoom, keepRecipients: [members.alice.pubkey], removedTargets: [] });
  await mod.refound({});
  await owner.ban(members.mod.pubkey);

  expect(await alice.follow(known)).toBe('current');
  await alice.say(general, 'among us');
  await alice.say(backRoom, 'among few');
  expect([await owner.read(general), await owner.read(backRoom)]).toEqual([['among us'], ['among few']]);
});

test('a member who followed a moderator to a new root returns once the owner bans the moderator', async () => {
  const { deviceOf, general, members } = harbour;
  const [owner, mod, alice] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('alice')];
  for (const device of [owner, mod, alice]) await device.join();
  await mod.refound({});
  await alice.follow();
  // The owner doesn't know of that root yet.
  await owner.ban(members.mod.pubkey);
  await owner.refound({ exclude: [members.mod.pubkey] });
  await alice.follow();
  await alice.say(general, 'among us');
  expect([await owner.read(general), await mod.read(general)]).toEqual([['among us'], []]);
});

test('a ban gives a private channel only one new key, although runDuties runs concurrently', async () => {
  const { backRoom, community, deviceOf, members, relays } = harbour;
  const [owner, eve] = [await deviceOf('owner'), await deviceOf('eve')];
  for (const device of [owner, eve]) await device.join();
  await owner.ban(members.eve.pubkey);
  const { changeList } = owner.access;
  let duties: Promise<void> | undefined;
  const changeSlowly: typeof changeList = async (action) => {
    if (action.type === 'refresh-channels' && !duties) {
      duties = owner.runDuties();
      await Promise.race([duties, sleep(3_000)]);
    }
    return changeList(action);
  };
  Object.assign(owner.access, { changeList: changeSlowly });
  await owner.refound({ exclude: [members.eve.pubkey] });
  await duties;

  const authors = [community.root, owner.community.root].flatMap((root) =>
    [1, 2].map((epoch) => deriveRekeyPseudonymKey(root, parseHex32(backRoom), epoch).pk),
  );
  const signal = AbortSignal.timeout(5_000);
  expect(await owner.access.pool.relay(relays[1]!.url).query([{ authors }], { signal })).toHaveLength(1);
});

test.each([false, true])(
  'a returning member rejects a banned organiser’s root although relays lost the ban (on it before: %s)',
  async (isTaken) => {
    const { community, deviceOf, general, members, relays } = harbour;
    const [owner, alice, mod] = [await deviceOf('owner'), await deviceOf('alice'), await deviceOf('mod')];
    // Imported now, to get the same module instances as the last device.
    const { announceCopies } = await import('./announce-copies.ts');
    for (const device of [owner, alice, mod]) await device.join();
    await owner.refound({ exclude: [members.eve.pubkey] });
    const first = owner.community;
    const { pk, sk } = controlWriteKey(first);
    const entryIds = () => relays[0]!.events.filter(({ pubkey }) => pubkey === pk).map(({ id }) => id);
    const before = new Set(entryIds());
    await owner.ban(members.mod.pubkey);
    const tags = entryIds().flatMap((id) => (before.has(id) ? [] : [['e', id]]));
    await owner.refound({ exclude: [members.mod.pubkey] });
    const deletion = signWithSecretKey({ kind: DELETION_KIND, content: '', tags, created_at: nowSeconds() }, sk, pk);
    for (const relay of relays) relay.add(deletion);

    // A rival of the first new root, which the owner had given to this organiser. It is dated back, and its key sorts
    // before all others.
    const root = { epoch: 1n, key: new Uint8Array(32), refounder: members.mod.pubkey };
    const days = 86_400_000;
    const { rootEpoch: prevEpoch } = community;
    const prevCommit = commitmentOf(prevEpoch, community.root);
    const keyFor = () => wrapBaseKey(root.epoch, root.key, members.mod.pubkey);
    const known = [members.mod.pubkey, members.alice.pubkey];
    await announceCopies(mod.access, community, {
      step: { scopeHex: ROOT_SCOPE_HEX, newEpoch: root.epoch, prevEpoch, prevCommit },
      streamKey: deriveBaseRekeyPseudonymKey(community.root, community.id, root.epoch),
      copies: await encryptForMembers(mod.access.user, known, ROOT_SCOPE_HEX, root.epoch, keyFor),
      begun: undefined,
      ms: Date.now() - 3 * days,
      authority: authorityCitationFor(community, await mod.state(), members.mod.pubkey),
      budget: 60_000,
      failure: 'not sent',
    });
    if (isTaken) alice.enter(withNewRoot(community, root, Math.floor((Date.now() - 3 * days) / 1_000)));
    await alice.follow();
    expect(alice.community.root).toEqual(owner.community.root);
    await alice.say(general, 'among us');
    expect(await owner.read(general)).toEqual(['among us']);
  },
);
