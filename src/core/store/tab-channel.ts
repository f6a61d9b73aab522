/** A way to the other tabs; nothing in an old browser and in a page without storage rights, which runs as a single tab. */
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
