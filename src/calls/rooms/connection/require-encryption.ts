// A publisher can say that its frames are not encrypted, and the media server can say so of anybody. The cipher would pass
// them on as they are: whoever gets into the room without the members' keys could speak there, as any of them.

interface Transformer {
  readonly options: object;
}

addEventListener('message', ({ data: message }: MessageEvent<{ readonly data?: object } | undefined>) => {
  if (message?.data && 'encrypted' in message.data) message.data.encrypted = true;
});
// Some browsers hand the frames over in this way.
addEventListener('rtctransform', (event) => {
  const { transformer } = event as unknown as { readonly transformer: Transformer };
  const options = { ...transformer.options, encrypted: true };
  Object.defineProperty(transformer, 'options', { value: options });
});
