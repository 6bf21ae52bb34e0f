/*
 * Puts the accounts family together: its tables, the store behind the sign-in routes, the profile
 * routes and the routes for legal documents. One LegalAcceptances serves both registration and the
 * legal routes, so documents accepted while registering show up in the status.
 */
import { LEGAL_DOCUMENTS } from '@nadri/shared/legal/legal-documents';
import { Fields } from '../core/fields';
import { callerOf } from '../core/http-server';
import type { Family } from '../service';
import { AccountStore, accountSchema } from './account-store';
import { registerAuthRoutes } from './auth-routes';
import { LegalAcceptances, legalSchema } from './legal';
import { registerProfileRoutes } from './profile-routes';

/** Sign-in, the user's own account, and the legal documents that the user accepts. */
export const accounts: Family = {
  name: 'accounts',
  schema: [...accountSchema, ...legalSchema],
  start(service) {
    const { http, database, clock, mailbox, answered } = service;
    const legal = new LegalAcceptances(database, clock);
    // The origin is passed as a function, so it is read when a mail is written and not while the
    // routes are being registered.
    registerAuthRoutes(
      service,
      new AccountStore(database, clock, mailbox, legal, () => http.listeningOrigin),
    );
    registerProfileRoutes(service);

    http.get('/legal/catalog', { config: { public: true } }, async () => ({ documents: LEGAL_DOCUMENTS }));
    http.get('/legal/status', async (request) => legal.status(callerOf(request).userId));
    http.post('/legal/accept', async (request) => {
      const { userId } = callerOf(request);
      const codes = new Fields(request.body).textList('documentCodes', 20);
      const requestId = request.headers['x-request-id'];
      // The user id is part of the key, so equal request ids of two users don't meet.
      return answered.once(`legal/accept:${userId}`, String(requestId ?? ''), () => {
        legal.accept(userId, codes);
        return legal.status(userId);
      });
    });
    return undefined;
  },
};
