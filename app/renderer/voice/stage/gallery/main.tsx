/*
 * Renders the gallery into the page's `root` element, which must exist.
 */
import { createRoot } from 'react-dom/client';
import { Gallery } from './gallery';

createRoot(document.getElementById('root')!).render(<Gallery />);
