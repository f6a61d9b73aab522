// A publisher, or the media server in its name, can claim that frames are unencrypted, which the cipher would then pass
// through. Someone in the room without the members' keys could thereby speak as any of them. So all frames are treated
// as encrypted.

interface Transformer {
  readonly options: object;
}

addEventListener('message', ({ data: message }: MessageEvent<{ readonly data?: object } | undefined>) => {
  if (message?.data && 'encrypted' in message.data) message.data.encrypted = true;
});
// Some browsers pass frames to the worker this way.
addEventListener('rtctransform', (event) => {
  const { transformer } = event as unknown as { readonly transformer: Transformer };
  const options = { ...transformer.options, encrypted: true };
  Object.defineProperty(transformer, 'options', { value: options });
});
