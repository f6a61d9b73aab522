// The games that this deployment offers, from its own servers.
import { getBuildConfig, SANDBOX_DOMAIN } from '#src/core/config/build-config.ts';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { webxdcRealtimeTopic } from '#src/core/realtime-topic.ts';
import { dropped, list, object, parseJsonObject, text, url, valueOf, type ShapeValue } from '#src/core/shapes.ts';
import type { Attachment } from '../attach/types.ts';

const GAME = object({ id: text, name: text, url, icon: dropped(url) });
export type Game = ShapeValue<typeof GAME>;

export const GAME_LIBRARY: readonly Game[] =
  (SANDBOX_DOMAIN && valueOf(list(GAME), parseJsonObject(`{"games":${getBuildConfig('GAMES') || '[]'}}`)?.games)) || [];

/** Builds the attachment for a message. Everybody who starts the game from that message joins the same session. */
export function attachGame({ icon, name, url: address }: Game, pubkey: string): Attachment {
  const topic = webxdcRealtimeTopic(address, pubkey);
  return {
    url: address,
    label: name,
    entries: [
      ['url', address],
      ['m', WEBXDC_MIME],
      ['webxdc-topic', topic],
      ['webxdc', topic],
      ['summary', name],
      ['name', /\.xdc$/i.test(name) ? name : `${name}.xdc`],
      ...(icon
        ? ([
            ['image', icon],
            ['thumb', icon],
          ] as const)
        : []),
    ],
  };
}
