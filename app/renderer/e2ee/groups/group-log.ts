/*
 * Builds the parts that handle a device's groups around one link and returns those that outside
 * callers need. The parts share that link and the same instances of one another, so what one keeps
 * is seen by the rest. Control also runs backwards in two places, through callbacks handed to
 * posting and membership.
 */
import { readableVersions } from '../chat-records';
import type { DeviceLink } from '../device-link';
import { Commits } from './commits';
import { Delivery } from './delivery';
import { GroupPolicy } from './group-policy';
import { Groups } from './groups';
import { KeyPackages } from './key-packages';
import { Membership } from './membership';
import { Posting } from './posting';
import { Receiving } from './receiving';
import { ResetAdmissions } from './reset-admissions';
import { Rosters } from './rosters';
import { SelfDelivery } from './self-delivery';
import { Sending } from './sending';
import { Welcomes } from './welcomes';

/**
 * Everything that keeps this device in step with its groups. Each part uses only those made before it, with one
 * exception: what is on its way out is delivered before reading on, and a message that comes too late reads on first.
 */
export function createGroupLog(link: DeviceLink) {
  const groups = new Groups(link);
  const admissions = new ResetAdmissions(link, groups);
  const rosters = new Rosters(link, groups, admissions);
  const keyPackages = new KeyPackages(link);
  const policy = new GroupPolicy(link, groups, rosters);
  // Gives back the state to believe, without a policy proof that was not verified, or throws if a
  // pinned policy was rolled back. A second log on the same link would replace this hook.
  link.checkGroupState = (chatId, state) => policy.verifyGroupPolicy(chatId, state);
  const commits = new Commits(link, groups, rosters);
  const welcomes = new Welcomes(link, groups, rosters, keyPackages);
  const selfDelivery = new SelfDelivery(link, groups, policy);
  const posting = new Posting(link, groups, rosters, policy, {
    // These arrows read `receiving` and `delivery` only when called. Both constants are still
    // unset here, so passing their methods directly, or calling back from the Posting constructor,
    // would throw.
    takeNews: (chatId, events) => receiving.takeNews(chatId, events),
    catchUp: (chatId) => receiving.catchUpInSend(chatId),
    resend: (message, turn) => delivery.resendInTurn(message, turn),
  });
  const delivery = new Delivery(link, groups, commits, selfDelivery, posting);
  const receiving = new Receiving(link, groups, rosters, policy, commits, welcomes, posting, delivery);
  const membership = new Membership(link, groups, rosters, policy, commits, {
    catchUp: (chatId) => receiving.sync(chatId),
    rosterVersions: async (chatId) => readableVersions(await rosters.chatRosters(chatId)),
  });
  const sending = new Sending(
    link,
    groups,
    rosters,
    keyPackages,
    policy,
    welcomes,
    receiving,
    delivery,
    membership,
  );
  // `posting` and `selfDelivery` are left out: they are reached only through the parts that were
  // given them.
  return {
    groups,
    admissions,
    rosters,
    keyPackages,
    policy,
    commits,
    welcomes,
    receiving,
    delivery,
    membership,
    sending,
  };
}

export type GroupLog = ReturnType<typeof createGroupLog>;
