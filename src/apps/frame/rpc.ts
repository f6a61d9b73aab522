// What the program and the frame of a mini-app say to each other: JSON-RPC 2.0 over window messages.
import { isRecord } from '#src/core/shapes.ts';

interface Message {
  readonly jsonrpc: '2.0';
}
/** The frame chooses the id of what it asks. */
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

/** Tells the frame something that it did not ask. */
export const notify = (post: PostRpc, method: string, params: Readonly<Record<string, unknown>>): void =>
  post({ jsonrpc: '2.0', method, params });

/** What the frame asks or tells; nothing for all else that a window may send. */
export const parseQuestion = (data: unknown): Question | undefined =>
  isRecord(data) && data['jsonrpc'] === '2.0' && typeof data['method'] === 'string'
    ? (data as unknown as Question)
    : undefined;
