// The settings of a deployment, read once when the page opens. src/core/config/build-config.ts names them all.
// Serve a file of your own under this address, for example:
//   globalThis.ENV = { RELAYS: 'wss://relay.example', OSTREL_COMMUNITY_ID: '…', MAIN_CHANNEL_ID: '…' };
