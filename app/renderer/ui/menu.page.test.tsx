/*
 * Checks two cases where a menu item and the menu around it compete for a key: a slider's arrows,
 * and Escape on a disabled item.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { ContextMenu, ContextMenuTrigger, Menu, MenuContent, MenuItem, MenuSlider } from './menu';

it('lets the arrow keys move a slider in both directions', async () => {
  const onChange = vi.fn();
  render(
    <ContextMenu>
      <ContextMenuTrigger>Вера</ContextMenuTrigger>
      <MenuContent>
        <MenuSlider
          label="Громкость"
          value={100}
          min={0}
          max={120}
          step={5}
          valueText=""
          onChange={onChange}
        />
      </MenuContent>
    </ContextMenu>,
  );
  fireEvent.contextMenu(screen.getByText('Вера'));
  const slider = await screen.findByRole('slider');
  slider.focus();
  for (const key of ['ArrowRight', 'ArrowLeft', 'PageUp']) fireEvent.keyDown(slider, { key });
  // The value prop stays 100, so all three keys count from there: 100 + 5, 100 - 5, and 100 + 10 *
  // 5 = 150, cut to the maximum of 120.
  expect(onChange.mock.calls).toEqual([[105], [95], [120]]);
  // The left arrow has not closed the menu.
  expect(screen.getByRole('slider')).toBe(slider);
});

it('closes with Escape also while a disabled item has the focus', async () => {
  render(
    <Menu defaultOpen>
      <MenuContent>
        <MenuItem disabled>Удалить</MenuItem>
      </MenuContent>
    </Menu>,
  );
  const item = await screen.findByRole('menuitem');
  item.focus();
  // The disabled item cancels the key, yet closeOnEscape ignores that for an aria-disabled target.
  fireEvent.keyDown(item, { key: 'Escape' });
  await waitFor(() => expect(screen.queryByRole('menuitem')).toBeNull());
});
