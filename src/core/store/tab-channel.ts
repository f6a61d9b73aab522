/**
 * A channel to the other tabs; undefined in old browsers and on pages without storage permission, which then work as a
 * single tab.
 */
export function openTabChannel<Message>(
  name: string,
  onMessage: (message: Message) => void,
): BroadcastChannel | undefined {
  try {
    const channel = new BroadcastChannel(name);
    channel.addEventListener('message', ({ data }: MessageEvent<Message>) => onMessage(data));
    return channel;
  } catch {
    return undefined;
  }
}
