import { type RefObject, useEffect, useState } from 'react';

type Report = (isNear: boolean) => void;

/** Whether an element is within one screen's height of being visible. The whole page shares one observer. */
class NearScreen {
  private readonly reports = new WeakMap<Element, Report>();
  private observer: IntersectionObserver | undefined;

  watch(element: Element, report: Report): () => void {
    this.observer ??= this.createObserver();
    this.reports.set(element, report);
    this.observer.observe(element);
    return () => {
      this.reports.delete(element);
      this.observer?.unobserve(element);
    };
  }

  private createObserver(): IntersectionObserver {
    // Lists scroll inside the page, so the margin has to widen their edges, not only the window's.
    const options = { rootMargin: '100%', scrollMargin: '100%' };
    return new IntersectionObserver((entries) => {
      for (const { target, isIntersecting } of entries) this.reports.get(target)?.(isIntersecting);
    }, options);
  }
}

const nearScreen = new NearScreen();

export function useNearScreen(element: RefObject<Element | null>): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const { current } = element;
    return current ? nearScreen.watch(current, setNear) : undefined;
  }, [element]);
  return isNear;
}
