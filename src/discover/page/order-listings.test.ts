import { expect, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import { orderListings } from './order-listings.ts';

const event = (id: string, pubkey: string) => ({ id, pubkey }) as NostrEvent;
const listing = (name: string, author: string): DiscoverListing => ({
  inviteUrl: '',
  linkSigner: name,
  source: event(`listing of ${name}`, author),
});
const boostsOf = (name: string, ...boosters: string[]) =>
  [`listing of ${name}`, boosters.map((pubkey) => ({ pubkey, event: event('', pubkey) }))] as const;
const strangers = Array.from({ length: 1_000 }, (_, index) => `stranger ${index}`);

test('orderListings ranks by trusted boosts, curators and friends, however many strangers boost', () => {
  const listings = [
    listing('spam', 'spammer'),
    listing('quiet', 'somebody'),
    listing('of a friend', 'friend'),
    listing('curated', 'curator'),
    listing('boosted once', 'somebody'),
    listing('boosted twice', 'somebody'),
    listing('own boost', 'friend'),
    listing('second link', 'curator'),
  ];
  const boosts = new Map([
    boostsOf('spam', ...strangers),
    boostsOf('boosted once', 'friend', ...strangers),
    boostsOf('boosted twice', 'curator', 'friend'),
    boostsOf('own boost', 'friend'),
  ]);
  const resolved = new Map([
    ['curated curator', { communityId: 'c', owner: 'curator' }],
    ['second link curator', { communityId: 'c', owner: 'curator' }],
    ['quiet somebody', { communityId: 'q', owner: 'friend' }],
  ]);
  const order = orderListings({
    listings,
    boosts,
    resolved,
    vouchers: new Set(['friend', 'curator']),
    curated: ['curator'],
    trusted: ['me', 'friend'],
  });
  expect(order.map(({ linkSigner }) => linkSigner)).toEqual([
    'boosted twice',
    'boosted once',
    'curated',
    'quiet',
    'of a friend',
    'own boost',
    'spam',
  ]);
});
