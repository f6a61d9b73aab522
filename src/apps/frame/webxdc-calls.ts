// Runs what a mini-app asks of its chat.
import { isRecord } from '#src/core/shapes.ts';
import type { WebxdcStateUpdate } from '../types.ts';
import { createPacedUpdates } from './paced-updates.ts';
import { notify, type PostRpc } from './rpc.ts';
import type { WebxdcApi } from './webxdc-api.ts';
import type { RealtimeChannel } from './webxdc-session.ts';

type Params = Readonly<Record<string, unknown>>;

const TOO_LONG = 'The update is too long to be sent';

export interface WebxdcCalls {
  readonly run: (api: WebxdcApi, method: string, params: Params, post: PostRpc) => unknown;
  /** The frame is gone. */
  readonly end: () => void;
}

export function createWebxdcCalls(): WebxdcCalls {
  const updates = createPacedUpdates();
  let joined: { readonly id: string; readonly channel: RealtimeChannel } | undefined;
  const leave = () => {
    joined?.channel.leave();
    joined = undefined;
  };
  const channelOf = ({ channelId }: Params) => (joined && joined.id === channelId ? joined.channel : undefined);

  return {
    run(api, method, params, post) {
      switch (method) {
        case 'webxdc.sendUpdate': {
          const update = isRecord(params['update']) ? params['update'] : {};
          // What is nearly short enough is measured on its way.
          requireShort(update, 2 * api.sendUpdateMaxSize);
          return updates.add(() => api.sendUpdate(update as unknown as WebxdcStateUpdate));
        }
        case 'webxdc.setUpdateListener':
          return api.setUpdateListener((update) => notify(post, 'webxdc.update', { update }), serialOf(params));
        case 'webxdc.getAllUpdates':
          return api.getAllUpdates();
        case 'webxdc.sendToChat':
          return api.sendToChat(params['message']);
        case 'webxdc.importFiles':
          return api.importFiles(params['filter'] ?? {});
        case 'webxdc.joinRealtimeChannel': {
          leave();
          const channel = api.joinRealtimeChannel();
          const channelId = crypto.randomUUID();
          channel.setListener((data) => notify(post, 'webxdc.realtimeChannel.data', { channelId, data }));
          joined = { id: channelId, channel };
          return { channelId };
        }
        case 'webxdc.realtimeChannel.send':
          return channelOf(params)?.send(params['data'] as ArrayLike<number>);
        case 'webxdc.realtimeChannel.leave':
          if (channelOf(params)) leave();
          return undefined;
        default:
          throw new Error(`Method not found: ${method}`);
      }
    },
    end() {
      leave();
      updates.end();
    },
  };
}

const serialOf = ({ serial }: Params): number => (Number.isSafeInteger(serial) ? Number(serial) : 0);

/** A small message can mean a text that takes minutes to write, such as a list of a billion nothings. */
function requireShort(update: Params, maxChars: number): void {
  let values = 0;
  const countUp = (_: string, value: unknown) => {
    if (++values > maxChars) throw new Error(TOO_LONG);
    return value;
  };
  if (JSON.stringify(update, countUp).length > maxChars) throw new Error(TOO_LONG);
}
