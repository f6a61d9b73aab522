// What a mini-app finds in its window. This runs before any script of the app, after a line that says who the `person` is
// and how many updates the app may send at once.
/* global person, updatesLeft */
(() => {
  // No policy keeps these two from telling others what the app knows, or from following the person to other chats.
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection', 'cookieStore']) delete window[name];
  Object.defineProperty(Document.prototype, 'cookie', { get: () => '', set() {} });

  let nextId = 1;
  const pending = new Map();
  let hearUpdate;
  let hearData;
  let current;
  let listing;

  const ask = (method, params) =>
    new Promise((resolve, reject) => {
      const id = nextId++;
      pending.set(id, { resolve, reject });
      // Apps can't know where the program runs. Nobody else is around the frame.
      window.parent.postMessage({ jsonrpc: '2.0', id, method, params }, '*');
    });
  const tell = (method, params) => void ask(method, params).catch((error) => console.error(error.message));

  addEventListener('message', ({ data, source }) => {
    if (source !== window.parent || data?.jsonrpc !== '2.0') return;
    if (data.method === 'webxdc.update') hearUpdate?.(data.params.update);
    else if (data.method === 'webxdc.realtimeChannel.data') hearData?.(Uint8Array.from(data.params.data));
    const question = pending.get(data.id);
    if (!question) return;
    pending.delete(data.id);
    if (data.error) question.reject(new Error(data.error.message));
    else question.resolve(data.result);
  });

  /** As long as it is on its way, where it stands as a text in the text of a message. */
  const lengthOf = (json) => new TextEncoder().encode(JSON.stringify(json)).length;

  // The program counts the same way. The app hears of it here, while it can still keep the update.
  let left = updatesLeft;
  let countedMs = performance.now();
  const takeUpdate = () => {
    const nowMs = performance.now();
    left = Math.min(100, left + (nowMs - countedMs) / person.sendUpdateInterval);
    countedMs = nowMs;
    if (left < 1) throw new Error('Only one update a second can be sent');
    left--;
  };

  window.webxdc = {
    ...person,
    sendUpdate(update, descr) {
      const json = JSON.stringify(update);
      if (lengthOf(json) > person.sendUpdateMaxSize * 1.125) throw new Error('The update is too long to be sent');
      takeUpdate();
      tell('webxdc.sendUpdate', { update: json, descr });
    },
    setUpdateListener(listener, serial = 0) {
      hearUpdate = listener;
      return ask('webxdc.setUpdateListener', { serial });
    },
    /** Apps may ask after each update, and there can be hundreds at once. What is on its way has all that they know of. */
    async getAllUpdates() {
      listing ??= ask('webxdc.getAllUpdates').finally(() => (listing = undefined));
      return [...(await listing)];
    },
    sendToChat: (message) => ask('webxdc.sendToChat', { message }),
    importFiles: (filter = {}) => ask('webxdc.importFiles', { filter }),
    joinRealtimeChannel() {
      current?.leave();
      const joining = ask('webxdc.joinRealtimeChannel');
      let isLeft = false;
      const channel = {
        setListener(listener) {
          if (!isLeft) hearData = listener;
        },
        send(data) {
          if (isLeft) return;
          const bytes = Uint8Array.from(data);
          void joining.then(({ channelId }) => tell('webxdc.realtimeChannel.send', { channelId, data: bytes }));
        },
        leave() {
          if (isLeft) return;
          isLeft = true;
          if (current === channel) hearData = current = undefined;
          void joining.then(({ channelId }) => tell('webxdc.realtimeChannel.leave', { channelId }));
        },
      };
      current = channel;
      return channel;
    },
  };
})();
