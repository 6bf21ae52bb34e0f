import { configure } from '@testing-library/react';

/** What `findBy…` and `waitFor` wait for may take long on a busy machine. */
configure({ asyncUtilTimeout: 60_000 });

/** The files of one process share its document. */
document.body.replaceChildren();
