export const AVATAR_TYPES = 'image/jpeg,image/png,image/webp,image/gif';

interface FileChooserProps {
  ref: React.Ref<HTMLInputElement>;
  accept: string;
  multiple?: boolean;
  'aria-label'?: string;
  onChoose: (files: [File, ...File[]]) => void;
}

/** Shows nothing: a button opens the system's file dialog with `ref.current.click()`. */
export function FileChooser({ onChoose, ...attributes }: FileChooserProps) {
  return (
    <input
      type="file"
      hidden
      {...attributes}
      onChange={({ target }) => {
        const [first, ...others] = target.files ?? [];
        // The same file can then be chosen again.
        target.value = '';
        if (first) onChoose([first, ...others]);
      }}
    />
  );
}
