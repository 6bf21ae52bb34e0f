/** Lets only one of the page's players play at a time. */
export class MediaPlaybackCoordinator {
  private readonly registered = new Map<HTMLMediaElement, () => void>();
  private active: HTMLMediaElement | null = null;

  /** `pause` is called when another medium starts. Returns a function that unregisters the element. */
  register(element: HTMLMediaElement, pause: () => void): () => void {
    this.registered.set(element, pause);
    return () => {
      if (this.registered.get(element) !== pause) return;
      this.registered.delete(element);
      if (this.active === element) this.active = null;
    };
  }

  /** To be called before the element starts; null pauses all. */
  activate(element: HTMLMediaElement | null): void {
    const { active } = this;
    this.active = element;
    for (const [other, pause] of [...this.registered]) {
      if (other !== element && (other === active || !other.paused)) pause();
    }
  }
}

const mediaPlayback = new MediaPlaybackCoordinator();

export const registerExclusiveMedia = (element: HTMLMediaElement, pause: () => void): (() => void) =>
  mediaPlayback.register(element, pause);

/** For a medium that is about to play, or has started on its own. */
export const announceMediaPlay = (element: HTMLMediaElement): void => mediaPlayback.activate(element);

/** Pauses everything else. Rejects when the page may not play yet. */
export function playExclusive(element: HTMLMediaElement): Promise<void> {
  mediaPlayback.activate(element);
  return element.play();
}

/** Also what has been started and is still loading. */
export const pauseMedia = (): void => mediaPlayback.activate(null);
