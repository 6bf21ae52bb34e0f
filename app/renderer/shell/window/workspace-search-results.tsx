/*
 * Draws what `searchWorkspace` finds as titled sections of buttons, and hands the chosen result to
 * the parent, which decides where it leads. The search runs during rendering, so the list always
 * belongs to the props just received.
 */
import { AudioLines, Folder, Hash, MessageSquare, Users } from 'lucide-react';
import { type SearchedCommunity, searchWorkspace, type WorkspaceSearchResult } from './workspace-search';
import styles from './workspace-search-results.module.css';

/**
 * The keys have to match the kinds of a search result, since the icon is looked up by
 * `result.kind`.
 */
const icons = {
  chat: MessageSquare,
  community: Users,
  category: Folder,
  'text-channel': Hash,
  'voice-channel': AudioLines,
};

interface WorkspaceSearchResultsProps {
  query: string;
  /**
   * Borrowed from the search function's own signature, so the two can't drift apart.
   */
  chats: Parameters<typeof searchWorkspace>[1];
  communities: readonly SearchedCommunity[];
  onSelect: (result: WorkspaceSearchResult) => void;
}

export function WorkspaceSearchResults({ query, chats, communities, onSelect }: WorkspaceSearchResultsProps) {
  // A blank query shows nothing at all, whereas one without matches gets a message.
  if (!query.trim()) return null;
  const sections = searchWorkspace(query, chats, communities);
  if (sections.length === 0) return <p className={styles.nothing}>Ничего не найдено.</p>;
  return (
    <section className={styles.results} aria-label="Результаты поиска Nadri">
      {sections.map((section) => (
        <section key={section.id} aria-labelledby={`search-group-${section.id}`}>
          <h2 id={`search-group-${section.id}`}>{section.label}</h2>
          {section.results.map((result) => {
            const Icon = icons[result.kind];
            return (
              <button key={result.id} type="button" onClick={() => onSelect(result)}>
                <Icon size={18} aria-hidden="true" />
                <span>
                  {result.label}
                  <small>{result.description}</small>
                </span>
              </button>
            );
          })}
        </section>
      ))}
    </section>
  );
}
