/*
 * Draws a small label beside owners and admins; any role other than member and owner is labelled
 * as admin.
 */
import type { ChatRole } from '@nadri/api-client';
import styles from './group-role-badge.module.css';

/** Nothing for members. */
export function GroupRoleBadge({ role }: { role: ChatRole }) {
  if (role === 'member') return null;
  return (
    <span className={styles.badge} data-role={role}>
      {role === 'owner' ? 'владелец' : 'админ'}
    </span>
  );
}
