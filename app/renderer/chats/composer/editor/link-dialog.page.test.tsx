import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { LinkDialog } from './link-dialog';

test('Enter applies the address', async () => {
  const onApply = vi.fn();
  render(<LinkDialog open finalFocus={{ current: null }} onApply={onApply} onClose={() => {}} />);
  await userEvent.type(await screen.findByLabelText('Адрес ссылки'), 'example.org/(1){Enter}');
  expect(onApply.mock.calls).toEqual([['https://example.org/%281%29']]);
});
