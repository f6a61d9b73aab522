/** Loads an image for a canvas. Rejects after the time-out or when it isn't an image. `what` names it in the error. */
export async function loadPicture(what: string, url: string, timeoutMs: number): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.crossOrigin = 'anonymous';
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`${what} load timed out: ${url}`)), timeoutMs);
    picture.onload = () => resolve(clearTimeout(timer));
    picture.onerror = () => {
      clearTimeout(timer);
      reject(new Error(`${what} load failed: ${url}`));
    };
    picture.src = url;
  });
  return picture;
}
