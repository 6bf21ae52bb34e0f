const LONGEST_SIDE = 1200;

/** Finds QR codes in pictures. Its thread of its own keeps the camera's picture from stuttering. */
export class QrReader {
  private worker: Worker | null = null;
  private readonly canvas = document.createElement('canvas');
  private readonly surface = this.canvas.getContext('2d', { willReadFrequently: true });

  /** One picture at a time. Resolves with the code's text, or null when there is none. */
  read(picture: HTMLImageElement | HTMLVideoElement, width: number, height: number): Promise<string | null> {
    const { canvas, surface } = this;
    if (!surface) return Promise.reject(new Error('The browser has no drawing surface'));
    const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
    canvas.width = Math.max(1, Math.round(width * scale));
    canvas.height = Math.max(1, Math.round(height * scale));
    surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const pixels = surface.getImageData(0, 0, canvas.width, canvas.height);
    this.worker ??= new Worker(new URL('./qr-worker.ts', import.meta.url), { type: 'module' });
    const { worker } = this;
    return new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<string | null>) => resolve(data);
      worker.onerror = () => {
        this.close();
        reject(new Error('The QR code reader has failed'));
      };
      worker.postMessage(pixels, [pixels.data.buffer]);
    });
  }

  close(): void {
    this.worker?.terminate();
    this.worker = null;
  }
}
