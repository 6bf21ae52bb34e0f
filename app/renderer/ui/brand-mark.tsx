/*
 * Draws the brand mark as decoration that screen readers skip.
 */
import brandMark from '../assets/brand-mark.svg';

export function BrandMark({ className }: { className?: string }) {
  return <img src={brandMark} alt="" aria-hidden="true" draggable={false} className={className} />;
}
