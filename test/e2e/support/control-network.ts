import type { BrowserContext, WebSocketRoute } from 'playwright-core';

/** Cuts a device off and lets it back. The browser's own switch leaves open sockets alone. Holds for pages opened later. */
export async function controlNetwork(device: BrowserContext) {
  let isCut = false;
  const sockets = new Set<WebSocketRoute>();
  await device.routeWebSocket(/./, (socket) => {
    if (isCut) return void socket.close();
    socket.connectToServer();
    sockets.add(socket);
    return undefined;
  });
  const setOffline = async (offline: boolean) => {
    isCut = offline;
    await device.setOffline(offline);
    if (offline) await Promise.all([...sockets].map((socket) => socket.close()));
    sockets.clear();
  };
  return { cut: () => setOffline(true), restore: () => setOffline(false) };
}
