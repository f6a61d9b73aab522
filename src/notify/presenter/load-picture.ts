/** For a canvas. Fails when it does not come in time, or is no picture. */
export async function loadPicture(url: string, timeoutMs: number): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.crossOrigin = 'anonymous';
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`picture load timed out: ${url}`)), timeoutMs);
    picture.onload = () => resolve(clearTimeout(timer));
    picture.onerror = () => {
      clearTimeout(timer);
      reject(new Error(`picture load failed: ${url}`));
    };
    picture.src = url;
  });
  return picture;
}
