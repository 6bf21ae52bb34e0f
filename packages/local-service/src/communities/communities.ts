/*
 * Wires the communities family into the running service. Start builds one directory and hands it
 * to the views, the channel rules for chats, the route groups, the invites and voice, so they work
 * on the same cached rights and the same list of change listeners. A second directory would keep
 * its own listeners and miss changes made through the first. The function that start returns
 * closes voice and the removed channels again.
 */
import { AttachmentStore } from '../attachments/attachment-store';
import type { Family } from '../service';
import { channelRules } from './channel-rules';
import { CommunityDirectory } from './community-directory';
import { registerCommunityInvites } from './community-invites';
import { registerCommunityRoutes } from './community-routes';
import { communitySchema } from './community-tables';
import { CommunityViews } from './community-views';
import { registerModerationRoutes } from './moderation-routes';
import { registerNotificationRoutes } from './notification-routes';
import { RemovedChannels } from './removed-channels';
import { registerRoleRoutes } from './role-routes';
import { registerRuleRoutes } from './rule-routes';
import { registerStructureRoutes } from './structure-routes';
import { VoiceChannels } from './voice-channels';
import { registerVoiceRoutes } from './voice-routes';

/** Communities with their channels, roles and rules. Their channels' messages are ordinary chats. */
export const communities: Family = {
  name: 'communities',
  schema: communitySchema,
  start(service) {
    const { database, clock, objects, chats } = service;
    const attachments = new AttachmentStore(database, objects, clock, service.settings.videoPreparationMs);
    const removed = new RemovedChannels(database, attachments);
    const directory = new CommunityDirectory(service, removed);
    const views = new CommunityViews(service, directory);
    chats.channels = channelRules(database, clock, directory);
    registerCommunityRoutes(service, directory, views);
    registerStructureRoutes(service, directory, views);
    registerRoleRoutes(service, directory);
    registerRuleRoutes(service, directory);
    registerModerationRoutes(service, directory, views);
    registerNotificationRoutes(service, directory, views);
    registerCommunityInvites(service, directory);
    const voice = new VoiceChannels(service, directory, views);
    registerVoiceRoutes(service, voice);
    // Not awaited, so start returns without waiting for it. The directory starts the same call
    // after each committed channel deletion, so this one covers what was left from before the
    // start.
    void removed.clear();
    return () => {
      voice.close();
      removed.close();
    };
  },
};
