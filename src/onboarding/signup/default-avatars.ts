// Profile pictures to choose from. The files are in `avatars/`, and a media server of the deployment serves them.
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { buildImetaTag } from '#src/core/profiles/imeta.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';

const LABELS = messageDescriptorMap({
  bananaKing: { id: 'defaultAvatars.bananaKing', defaultMessage: 'Banana King' },
  tucan: { id: 'defaultAvatars.tucan', defaultMessage: 'Toucan' },
  skull: { id: 'defaultAvatars.skull', defaultMessage: 'Skull' },
  dragon: { id: 'defaultAvatars.dragon', defaultMessage: 'Dragon' },
  skullBw: { id: 'defaultAvatars.skullBw', defaultMessage: 'B&W Skull' },
  gamerKitty: { id: 'defaultAvatars.gamerKitty', defaultMessage: 'Gamer Kitty' },
  agentFlower: { id: 'defaultAvatars.agentFlower', defaultMessage: 'Agent Flower' },
  hatcat: { id: 'defaultAvatars.hatcat', defaultMessage: 'Hatcat' },
  cyberOni: { id: 'defaultAvatars.cyberOni', defaultMessage: 'Cyber Oni' },
  dinosaur: { id: 'defaultAvatars.dinosaur', defaultMessage: 'Dinosaur' },
  pig: { id: 'defaultAvatars.pig', defaultMessage: 'Pig' },
  incognito: { id: 'defaultAvatars.incognito', defaultMessage: 'Incognito' },
});

export interface DefaultAvatar {
  /** Also the name of its file. */
  readonly id: string;
  readonly url: string;
  readonly label: MessageDescriptor;
  readonly size: number;
  readonly dim: string;
  readonly blurhash: string;
}

const SERVER = parseUrl(getBuildConfig('DEFAULT_AVATAR_SERVER') ?? '')?.origin ?? '';
const DIM = '256x256';

const avatar = (id: string, label: MessageDescriptor, hash: string, size: number, blurhash: string): DefaultAvatar => ({
  id,
  label,
  size,
  blurhash,
  dim: DIM,
  url: `${SERVER}/${hash}.png`,
});

/** In the order in which they are offered. */
export const DEFAULT_AVATARS: readonly DefaultAvatar[] = [
  avatar(
    'banana-king',
    LABELS.bananaKing,
    '60a117342f3eb0521268071244594a10ce87697646fbe8f039ebd0ede5c5f431',
    9503,
    'K9DKDC}:0IwQsTX#0;ES^G',
  ),
  avatar(
    'tucan',
    LABELS.tucan,
    'ac41a51b69a61b86c79d8a21c7419e5e1a5db098ec070a01cf5c84c096ef2ee9',
    11583,
    'KQPpDnOs@[}Yw|Eh:Qr;Td',
  ),
  avatar(
    'skull',
    LABELS.skull,
    'cc972fedf9e7b42cafe1665e3b3e7c8c8a6b5104870298a7fb24845f6efa0999',
    10536,
    'KAJtV{_302-qofWU04My~j',
  ),
  avatar(
    'dragon',
    LABELS.dragon,
    'cd3491a9767dc7a4dc24f6e94ee15af3ce82c516efd82c78f09e6fe20137e662',
    14764,
    'KeOyaUxZ}8$%jtXR}8o0Fe',
  ),
  avatar(
    'skull-bw',
    LABELS.skullBw,
    '5bf4aa7cd68a2dd86df335505c2c4ef94417760e885a1bafab4b9fe62e732598',
    9714,
    'KBG[[|-;00_3ofM{00Rj~q',
  ),
  avatar(
    'gamer-kitty',
    LABELS.gamerKitty,
    'b81cc3457ddf7c26514f6afebfa2a006ee766b17f6ed01059980bbb56a2b59c7',
    16046,
    'KOG[{;t80AM$fSxa0DR+}?',
  ),
  avatar(
    'agent-flower',
    LABELS.agentFlower,
    'dd60b9e55ee918a536c8f1411455e73ea5b0c1b9a4f69d611e15884f5fbe5766',
    14083,
    'KEIynb$*0L}[oLIp0KR+?C',
  ),
  avatar(
    'hatcat',
    LABELS.hatcat,
    'b099c386923358e2b066ed0603051dd694e4ca1008329458336f14e41e7d1d18',
    13477,
    'KbN*?8t6}Q#kjZoz=XoJJV',
  ),
  avatar(
    'cyber-oni',
    LABELS.cyberOni,
    '72e9f82b5d26acfb4d7f0e4cb8afb863772bdea8c0b5f633b8a1974e5e35b2a0',
    12264,
    'KBDtu8-B0{~AoLkp0|Nu}@',
  ),
  avatar(
    'dinosaur',
    LABELS.dinosaur,
    '8953086f08231602131439804b82877e6c146900b0f99985ca3ee2023329694d',
    11703,
    'KkDon?b_xztAWUavp1o4W9',
  ),
  avatar(
    'pig',
    LABELS.pig,
    '45af58d1a71bef6d22db1ba69abbb0c1322f02cc08f842d24cb681ce7ed78ad6',
    12307,
    'KFLqm?-o4Al5fjv-4ASw@+',
  ),
  avatar(
    'incognito',
    LABELS.incognito,
    'adc66b0fe4d36536b70ce9176eb041e7daa6a9e2047bef1d3a22d68e94eeccda',
    13306,
    'KJFiGkt7Y8%Nj[oc58WV-T',
  ),
];

/** The tag that describes the picture in a profile. */
export const avatarImetaTag = ({ url, size, dim, blurhash }: DefaultAvatar): string[] =>
  buildImetaTag([
    ['url', url],
    ['m', 'image/png'],
    ['x', mediaHashOfUrl(url)],
    ['size', String(size)],
    ['dim', dim],
    ['blurhash', blurhash],
  ]);
