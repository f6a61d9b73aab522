/*
 * Sends one event over its own connection and waits for the relay's first message, without reading
 * what it says.
 */
import { WebSocket } from 'ws';

/** Publishes an event as another client would. */
export async function publish(url: string, event: object): Promise<void> {
  const socket = new WebSocket(url);
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject));
  // Listens before sending, so that the answer can't be missed.
  const answer = new Promise((resolve) => socket.on('message', resolve));
  socket.send(JSON.stringify(['EVENT', event]));
  await answer;
  socket.close();
}
