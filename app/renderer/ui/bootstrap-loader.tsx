import './bootstrap-loader.css';

export function BootstrapLoader() {
  return (
    <div className="bootstrap-loader-shell" role="img" aria-label="Nadri запускается">
      <BootstrapSpinner />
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
