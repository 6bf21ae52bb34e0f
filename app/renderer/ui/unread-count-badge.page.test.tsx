/*
 * Checks that the badge renders nothing for 0 and that 250 is shown as "99+" while its label keeps
 * the full number. The loader's accessible name is checked along with it.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { BootstrapLoader } from './bootstrap-loader';
import { UnreadCountBadge } from './unread-count-badge';

afterEach(cleanup);

test('badges name the whole number', () => {
  const { container, rerender } = render(<UnreadCountBadge count={0} />);
  expect(container.innerHTML).toBe('');
  rerender(<UnreadCountBadge count={250} />);
  expect(screen.getByLabelText('Непрочитанных сообщений: 250').textContent).toBe('99+');
  rerender(<BootstrapLoader />);
  expect(screen.getByRole('img', { name: 'Nadri запускается' })).toBeDefined();
});
