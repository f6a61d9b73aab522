// The protocol between the page and a mini-app's frame: JSON-RPC 2.0 over window messages.
import { isRecord } from '#src/core/shapes.ts';

interface Message {
  readonly jsonrpc: '2.0';
}
/** A request has an id chosen by the frame; a notification has none. */
interface Question extends Message {
  readonly id?: unknown;
  readonly method: string;
  readonly params?: unknown;
}
interface Answer extends Message {
  readonly id: unknown;
  readonly result: unknown;
}
interface Refusal extends Message {
  readonly id: unknown;
  readonly error: { readonly code: number; readonly message: string };
}
export type WebxdcRpcMessage = Question | Answer | Refusal;
export type PostRpc = (message: WebxdcRpcMessage) => void;

/** Sends a notification to the frame. */
export const notify = (post: PostRpc, method: string, params: Readonly<Record<string, unknown>>): void =>
  post({ jsonrpc: '2.0', method, params });

/** Parses a request or notification from the frame; undefined for other window messages. */
export const parseQuestion = (data: unknown): Question | undefined =>
  isRecord(data) && data['jsonrpc'] === '2.0' && typeof data['method'] === 'string'
    ? (data as unknown as Question)
    : undefined;
