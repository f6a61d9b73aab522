// Executes the requests of a mini-app to its chat.
import { isRecord } from '#src/core/shapes.ts';
import type { WebxdcStateUpdate } from '../types.ts';
import { notify, type PostRpc } from './rpc.ts';
import { takeUpdate } from './update-allowance.ts';
import type { WebxdcApi } from './webxdc-api.ts';
import type { RealtimeChannel } from './webxdc-session.ts';

type Params = Readonly<Record<string, unknown>>;

export interface WebxdcCalls {
  readonly run: (api: WebxdcApi, method: string, params: Params, post: PostRpc) => unknown;
  /** Call it when the frame is removed. */
  readonly end: () => void;
}

/** `appId` identifies the app's origin. */
export function createWebxdcCalls(appId: string): WebxdcCalls {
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
          const update = readUpdate(params['update'], api.sendUpdateMaxSize);
          takeUpdate(appId);
          return api.sendUpdate(update);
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
          return channelOf(params)?.send(bytesOf(params['data']));
        case 'webxdc.realtimeChannel.leave':
          if (channelOf(params)) leave();
          return undefined;
        default:
          throw new Error(`Method not found: ${method}`);
      }
    },
    end: leave,
  };
}

const serialOf = ({ serial }: Params): number => (Number.isSafeInteger(serial) ? Number(serial) : 0);

/**
 * The bridge sends updates as JSON texts, because their length is known. A structured value can be small and still take
 * minutes to serialise, such as a list that contains the same long text a million times.
 */
function readUpdate(json: unknown, maxBytes: number): WebxdcStateUpdate {
  // Only a rough limit. The exact length is checked when the update is sent.
  if (typeof json !== 'string' || json.length > 2 * maxBytes) throw new Error('The update is too long to be sent');
  const update: unknown = JSON.parse(json);
  return (isRecord(update) ? update : {}) as unknown as WebxdcStateUpdate;
}

/** Converting any other value could take just as long. */
function bytesOf(data: unknown): Uint8Array {
  if (data instanceof Uint8Array) return data;
  throw new Error('Realtime data must be a Uint8Array');
}
