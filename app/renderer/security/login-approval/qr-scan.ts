/*
 * Finds a QR text in the camera's picture or in a chosen file and gives it to the `onScan`
 * callback. `startCamera` puts a stream into the state, the page binds it to a video element and
 * calls `watch`, which reads frames until one holds a code; `readFile` does the same for a single
 * picture. Both end in `handle`, which stops the camera and turns the callback's outcome into an
 * error text. The counter `stops` links them: a step that finds it changed after waiting gives up
 * its result.
 */
import { createStore } from 'zustand/vanilla';
import { stopTracks } from '../../core/stop-tracks';
import { LOGIN_KEY_CHANGED } from '../../e2ee/devices/qr-login';
import { errorText } from '../../e2ee/transport-errors';
import { QrReader } from './qr-reader';

const FRAME_MS = 300;
const MAX_FILE_BYTES = 10 * 1024 * 1024;
/**
 * A picture of 6000 by 4000 is just within the limit.
 */
const MAX_PIXELS = 24_000_000;

const NO_CAMERA = 'Камера недоступна. Разрешите доступ или выберите изображение QR.';
const NOT_FOUND = 'QR не найден. Выберите чёткое изображение целиком.';
const REFUSED =
  'QR недоступен или относится к другому аккаунту. Создайте новый QR в приложении, которое подключаете; на телефоне должен быть открыт тот же аккаунт.';
const KEY_CHANGED =
  'Сервер прислал не тот ключ, который указан в QR: вместо вашего компьютера доступ мог получить кто-то другой. Вход остановлен, переписка не передана.';

interface QrScanState {
  /** Of the running camera. */
  readonly stream: MediaStream | null;
  readonly error: string;
}

/** Looks for a QR code with the camera, or in a picture that the user chooses. */
export class QrScan {
  readonly state = createStore<QrScanState>(() => ({ stream: null, error: '' }));
  private readonly reader = new QrReader();
  private isHandling = false;
  /** Rises whenever a camera that is still starting is no longer wanted. */
  private stops = 0;
  private frames: ReturnType<typeof setTimeout> | undefined;

  constructor(
    /** Fails when the text is of no use. */
    private readonly onScan: (text: string) => Promise<void>,
  ) {}

  async startCamera(): Promise<void> {
    // Must come before `stops` is read, as it raises the number itself.
    this.stopCamera();
    const { stops } = this;
    this.state.setState({ error: '' });
    try {
      const stream = await navigator.mediaDevices.getUserMedia({
        video: { facingMode: { ideal: 'environment' } },
        audio: false,
      });
      // The user may have stopped while the browser was still asking for permission; a stream that
      // arrives then has to be ended here, since nobody else holds it.
      if (stops === this.stops) this.state.setState({ stream });
      else stopTracks(stream);
    } catch {
      if (stops === this.stops) this.state.setState({ error: NO_CAMERA });
    }
  }

  readonly stopCamera = (): void => {
    this.stops += 1;
    clearTimeout(this.frames);
    // A late result must not be taken for that of the next picture.
    this.reader.close();
    stopTracks(this.state.getState().stream ?? undefined);
    this.state.setState({ stream: null });
  };

  /** Reads the camera's picture, frame by frame, until the camera stops. */
  watch(video: HTMLVideoElement): void {
    const { stops } = this;
    const isOver = () => stops !== this.stops;
    const read = async () => {
      const { videoWidth, videoHeight } = video;
      // Until the first frame has come there is nothing to read, and the look is repeated 300 ms
      // later.
      const hasPicture = video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && videoWidth > 0;
      // The next frame may be a better one.
      const text = hasPicture
        ? await this.reader.read(video, videoWidth, videoHeight).catch(() => null)
        : null;
      if (isOver()) return;
      if (text) void this.handle(text);
      else this.frames = setTimeout(read, FRAME_MS);
    };
    // Stopping can interrupt a start too; that must not be reported as a missing camera.
    video.play().catch(() => {
      if (isOver()) return;
      this.stopCamera();
      this.state.setState({ error: NO_CAMERA });
    });
    void read();
  }

  async readFile(file: File): Promise<void> {
    this.stopCamera();
    const { stops } = this;
    const fail = (error: string) => stops === this.stops && this.state.setState({ error });
    if (file.size > MAX_FILE_BYTES) {
      fail('Выберите изображение размером до 10 МБ.');
      return;
    }
    try {
      const picture = await load(file);
      if (stops !== this.stops) return;
      const { naturalWidth: width, naturalHeight: height } = picture;
      // Too large a picture is treated like one without a code, so it is never drawn or sent to
      // the worker.
      const text = width * height > MAX_PIXELS ? null : await this.reader.read(picture, width, height);
      if (!text) fail(NOT_FOUND);
      else if (stops === this.stops) await this.handle(text);
    } catch {
      fail('Не удалось прочитать изображение.');
    }
  }

  private async handle(text: string): Promise<void> {
    if (this.isHandling) return;
    this.isHandling = true;
    this.stopCamera();
    // Both outcomes become a text, so the lines below run after a failure too and free the next
    // scan.
    const error = await this.onScan(text).then(
      () => '',
      (failure) => (errorText(failure) === LOGIN_KEY_CHANGED ? KEY_CHANGED : REFUSED),
    );
    this.state.setState({ error });
    this.isHandling = false;
  }
}

/** The size of a picture is known before it takes any room. */
async function load(file: File): Promise<HTMLImageElement> {
  const picture = new Image();
  const address = URL.createObjectURL(file);
  try {
    await new Promise((resolve, reject) => {
      picture.onload = resolve;
      picture.onerror = reject;
      picture.src = address;
    });
    return picture;
  } finally {
    // The picture has loaded or failed by now; without this the address would keep the file in
    // memory.
    URL.revokeObjectURL(address);
  }
}
