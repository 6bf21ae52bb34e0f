/*
 * Assembles the encryption family: it joins the table definitions of the modules into one schema
 * and wires their classes and routes together when the service starts. `start` takes the shared
 * database, clock, chats, sessions and object store from the service and builds the classes in
 * dependency order. It then hands those same instances to the route registrations, so a route and
 * a class that work on the same data share one object. After the routes are in place, stored files
 * whose chat is gone are cleared away.
 */
import type { Family } from '../service';
import { accountResetSchema, registerAccountResetRoutes } from './account-reset';
import { registerAdmissionRoutes } from './admission-routes';
import { AnswerNames } from './answer-names';
import { Archives, archiveSchema } from './archives';
import { Backups, backupSchema, registerBackupRoutes } from './backups';
import { ChatAccess } from './chat-access';
import { ChatStates } from './chat-state';
import { DeferredHistory, deferredHistorySchema, registerDeferredHistoryRoutes } from './deferred-history';
import { registerDeviceMark } from './device-mark';
import { DeviceProofs, deviceProofSchema } from './device-proofs';
import { registerDeviceRoutes } from './device-routes';
import { EncryptedObjects, encryptedObjectSchema, registerEncryptedObjectRoutes } from './encrypted-objects';
import { registerEnrollmentRoutes } from './enrollment-routes';
import { EventLog, eventLogSchema } from './event-log';
import { registerEventRoutes } from './event-routes';
import { GroupEvents } from './group-events';
import { registerGroupRecovery } from './group-recovery';
import { Groups, groupSchema } from './groups';
import { IdentityRenewal } from './identity-renewal';
import { KeyPackages, keyPackageSchema } from './key-packages';
import { registerNotificationPolicy } from './notification-policy';
import { QrLogins, qrLoginSchema, registerQrLoginRoutes } from './qr-login';
import { ResetAdmissions, registerResetAdmissionRoutes, resetAdmissionSchema } from './reset-admissions';
import { registerRestoreRoutes, restoreSchema } from './restore-routes';
import { Rosters, rosterSchema } from './rosters';
import { registerSelfGroup } from './self-group';
import { registerTransferRoutes, Transfers, transferSchema } from './transfers';
import { UpkeepMarks } from './upkeep-mark';
import { Welcomes, welcomeSchema } from './welcomes';

/** The service's part of end-to-end encryption. It orders events and checks signatures, but can't read any content. */
export const crypto: Family = {
  name: 'crypto',
  schema: [
    ...rosterSchema,
    ...deviceProofSchema,
    ...groupSchema,
    ...keyPackageSchema,
    ...eventLogSchema,
    ...welcomeSchema,
    ...deferredHistorySchema,
    ...resetAdmissionSchema,
    ...encryptedObjectSchema,
    ...archiveSchema,
    ...backupSchema,
    ...restoreSchema,
    ...transferSchema,
    ...accountResetSchema,
    ...qrLoginSchema,
  ],
  // Construction runs from the bottom up, because the constructors take finished instances. Moving
  // a line above one it depends on fails at start, since a `const` can't be read before its
  // declaration has run. For example, `Groups` needs `rosters`, and `ChatAccess` needs both
  // `groups` and `proofs`.
  start(service) {
    const { http, database, clock, chats, timeline, drafts, sessions, objects } = service;
    const rosters = new Rosters(database, clock);
    const proofs = new DeviceProofs(database, clock, rosters);
    const groups = new Groups(database, clock, chats, rosters);
    const access = new ChatAccess(chats, groups, proofs);
    const keyPackages = new KeyPackages(database, clock);
    // Must exist before the chat states, the answer names and the upkeep marks, which take this
    // same instance.
    const admissions = new ResetAdmissions(database, rosters, groups);
    const states = new ChatStates(clock, chats, rosters, groups, keyPackages, admissions);
    const names = new AnswerNames(database, clock, groups, admissions);
    // Welcomes, deferred history, group events and the event routes share this one log, so a
    // sequence number refers to the same event in all four.
    const log = new EventLog(database);
    const welcomes = new Welcomes(database, clock, groups, log, keyPackages);
    const encrypted = new EncryptedObjects(database, clock, objects);
    const deferred = new DeferredHistory(database, groups, log);
    // Built late because it draws on nearly everything above. It receives the whole service as
    // well, while most classes here get just the parts they use.
    const events = new GroupEvents(
      service,
      rosters,
      groups,
      states,
      log,
      keyPackages,
      welcomes,
      encrypted,
      deferred,
    );
    // Shared by the device mark and the backup routes.
    const upkeepMarks = new UpkeepMarks(rosters, groups, states, admissions, welcomes);
    const archives = new Archives(database, clock);
    const backups = new Backups(database);
    const transfers = new Transfers(database, clock);
    const qrLogins = new QrLogins(database, clock, sessions);
    // One renewal serves both the restore routes and the account reset, so the two paths go
    // through the same code.
    const renewal = new IdentityRenewal(database, sessions, drafts, groups, transfers, backups, archives);

    // From here on nothing new is built. The registrations connect paths to the instances above,
    // and the service's `http` must still accept new routes at this point.
    registerDeviceRoutes(http, database, rosters, proofs, groups);
    registerDeviceMark(http, rosters, groups, keyPackages, welcomes, transfers, backups, upkeepMarks);
    registerAdmissionRoutes(http, access, proofs, rosters, groups, keyPackages, welcomes);
    registerEnrollmentRoutes(http, database, chats, access, groups, states, names);
    registerNotificationPolicy(http, timeline, chats, access);
    registerEventRoutes(http, database, access, proofs, groups, log, events, encrypted);
    registerEncryptedObjectRoutes(http, objects, access, encrypted);
    registerDeferredHistoryRoutes(http, access, deferred);
    registerResetAdmissionRoutes(http, database, chats, access, rosters, groups, admissions);
    registerSelfGroup(http, database, drafts, proofs, groups, events);
    registerBackupRoutes(
      http,
      database,
      proofs,
      rosters,
      groups,
      backups,
      archives,
      transfers,
      upkeepMarks,
      welcomes,
    );
    registerRestoreRoutes(http, database, clock, proofs, rosters, backups, renewal);
    registerGroupRecovery(http, database, access, groups, welcomes);
    // Transfers and account resets take the whole service instead of `http` and `database`, so
    // their needs can't be read from these arguments.
    registerTransferRoutes(service, proofs, rosters, archives, transfers, qrLogins);
    registerAccountResetRoutes(service, rosters, renewal);
    registerQrLoginRoutes(http, database, sessions, proofs, qrLogins);
    // Chats may have been deleted while their files stayed behind. The sweep runs once per start,
    // in a single write.
    encrypted.removeOrphans();
    return undefined;
  },
};
