/*
 * Shows a plus button that opens a menu with three choices. Both chat entries report through
 * onCreate and differ in the mode they pass, while a meeting has its own callback. Nothing is
 * created here: the parent decides what follows a choice.
 */
import { MessageSquarePlus, Plus, Users, Video } from 'lucide-react';
import { Button } from '../../ui/button';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../ui/menu';

interface CreateMenuProps {
  onCreate: (mode: 'direct' | 'group') => void;
  onMeeting: () => void;
}

export function CreateMenu({ onCreate, onMeeting }: CreateMenuProps) {
  return (
    <Menu>
      <MenuTrigger render={<Button look="icon" aria-label="Создать чат или встречу" />}>
        <Plus size={19} aria-hidden="true" />
      </MenuTrigger>
      <MenuContent align="end">
        <MenuItem icon={<MessageSquarePlus />} onClick={() => onCreate('direct')}>
          Новый личный чат
        </MenuItem>
        <MenuItem icon={<Users />} onClick={() => onCreate('group')}>
          Новый групповой чат
        </MenuItem>
        <MenuItem icon={<Video />} onClick={onMeeting}>
          Создать встречу
        </MenuItem>
      </MenuContent>
    </Menu>
  );
}
