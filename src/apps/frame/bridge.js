// The API that a mini-app finds in its window. Runs before any script of the app, after a line that defines `person`
// and `updatesLeft`, the number of updates that the app may send immediately.
/* global person, updatesLeft */
(() => {
  // No content security policy prevents these APIs from leaking what the app knows, or from tracking the user across
  // chats.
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
      // Apps can't know the origin of the surrounding page, but no other page can embed the frame.
      window.parent.postMessage({ jsonrpc: '2.0', id, method, params }, '*');
    });
  const notify = (method, params) => void ask(method, params).catch((error) => console.error(error.message));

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

  /** The length in transit, where the text becomes a string inside the JSON of a message. */
  const lengthOf = (json) => new TextEncoder().encode(JSON.stringify(json)).length;

  // The page counts the same way. Counting here as well lets the app handle the error while it still has the update.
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
      notify('webxdc.sendUpdate', { update: json, descr });
    },
    setUpdateListener(listener, serial = 0) {
      hearUpdate = listener;
      return ask('webxdc.setUpdateListener', { serial });
    },
    /**
     * Apps may call this after each update, and hundreds can arrive together. Calls during a request share its result,
     * which contains all updates that the app can know about.
     */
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
          void joining.then(({ channelId }) => notify('webxdc.realtimeChannel.send', { channelId, data: bytes }));
        },
        leave() {
          if (isLeft) return;
          isLeft = true;
          if (current === channel) hearData = current = undefined;
          void joining.then(({ channelId }) => notify('webxdc.realtimeChannel.leave', { channelId }));
        },
      };
      current = channel;
      return channel;
    },
  };
})();
