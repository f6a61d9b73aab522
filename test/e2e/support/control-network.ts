import type { BrowserContext, WebSocketRoute } from 'playwright-core';

/**
 * Takes a device offline and online again. Playwright's own `setOffline` doesn't close open WebSockets. Applies to
 * pages opened after this call.
 */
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
