/*
 * Shows the start-up screen: one label speaks for the hidden spinner, and the output element stays
 * mounted without a notice, so that a later one is announced.
 */
import './bootstrap-loader.css';

/** `notice` says why it takes long. */
export function BootstrapLoader({ notice }: { notice?: string | null }) {
  return (
    <div className="bootstrap-loader-shell">
      <div role="img" aria-label="Nadri запускается">
        <BootstrapSpinner />
      </div>
      <output>{notice}</output>
    </div>
  );
}

export function BootstrapSpinner() {
  return (
    <span className="nadri-luma-spin" aria-hidden="true">
      <span className="nadri-luma-spin-contour" />
      <span className="nadri-luma-spin-contour nadri-luma-spin-contour-accent" />
    </span>
  );
}
