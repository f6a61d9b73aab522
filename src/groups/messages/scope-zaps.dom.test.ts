import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { nowSecs } from '../../../test/network/groups/group-rules.ts';
import { makeInvoice } from '../../../test/network/invoices.ts';
import { type Member, memberNamed } from '../../../test/network/seed-members.ts';

test('a zap counts only if its receipt is signed by the author’s payment service', async () => {
  const relay = await openScreenRelay();
  const [author, payer, service, forger] = (['bob', 'alice', 'kettle', 'lin'] as const).map(memberNamed) as Member[];
  const answer = {
    tag: 'payRequest',
    callback: 'https://pay.example/bob',
    allowsNostr: true,
    nostrPubkey: service!.pubkey,
  };
  vi.stubGlobal('fetch', async (address: string) => {
    if (!address.startsWith('https://pay.example/.well-known/lnurlp/bob')) throw new Error('offline');
    return Response.json(answer);
  });
  const created_at = nowSecs() - 60;
  const message = author!.sign({ kind: 9, content: 'Fixed it', created_at, tags: [['h', 'shed']] });
  const receipt = (signer: Member, sats: number) => {
    const tags = [
      ['p', author!.pubkey],
      ['e', message.id],
      ['amount', `${sats * 1000}`],
    ];
    const request = payer!.sign({ kind: 9734, content: 'Thanks', created_at, tags });
    const proof = [
      ['bolt11', makeInvoice(sats * 1000).text],
      ['description', JSON.stringify(request)],
    ];
    return signer.sign({ kind: 9735, content: '', created_at, tags: [...tags.slice(0, 2), ...proof] });
  };
  const profile = author!.sign({ kind: 0, content: '{"lud16":"bob@pay.example"}', created_at, tags: [] });
  relay.add(profile, receipt(service!, 21), receipt(forger!, 2_100));

  startAs('alice');
  const { openZaps } = await import('./group-device.fixture.tsx');
  await loadPageParts();
  const device = openZaps(payer!, relay.url, message);
  onTestFinished(device.close);
  await vi.waitFor(() => expect(device.screen).toMatchObject({ totalSats: 21, count: 1, mine: true }));
});
