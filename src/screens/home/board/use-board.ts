import { useLayoutEffect, useRef, useState } from 'react';
import type { ContactSection } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';
import { type Notice, useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { useBackgroundDismiss } from '@/ui/kit/windows/background-tap';
import { alertPreferences } from '@/ui/sounds/alert-preferences';
import type { CloseContactsProps } from './close-contacts';
import { type BoardSections, movedOnto } from './sections';

/** What can be done with a contact on the board. The functions stay the same for the life of the board. */
export type BoardActions = {
  /** Opens the chat, unless the tap only closes the buttons behind the contact. */
  tap(contact: Contact): void;
  /** Lets the user arrange a section, and take contacts out of it. */
  arrange(section: ContactSection): void;
  /** Shows the buttons behind a contact, or closes them. */
  reveal(contact: Contact, isOpen: boolean): void;
  changeFavorite(contact: Contact): void;
  /** Asks first. */
  remove(contact: Contact, kind: 'favorite' | 'contact'): void;
  toggleSound(contact: Contact): void;
  /** Moves a contact to where another one of the section stands. Resolves when the board shows it. */
  moveOnto(section: ContactSection, key: string, target: string): Promise<void>;
  /** Moves a contact by one place. */
  step(section: ContactSection, key: string, delta: -1 | 1): void;
};

export type Board = {
  /** The section that is being arranged. */
  readonly arranged: ContactSection | undefined;
  /** The contact whose buttons are shown. */
  readonly revealed: string | undefined;
  readonly isSaving: boolean;
  /** Why the last change wasn't stored, still to be translated. */
  readonly notice: Notice | undefined;
  readonly finish: () => void;
  readonly actions: BoardActions;
};

/** What the user is doing with the board. A new order shows when the contacts come back with it. */
export function useBoard(props: CloseContactsProps, sections: BoardSections): Board {
  const [chosen, setChosen] = useState<ContactSection>();
  const [revealed, setRevealed] = useState<string>();
  const [notice, say] = useNotice();
  const { isBusy: isSaving, run } = useTask();
  const arranged = props.searching ? undefined : chosen;
  const latest = useRef({ ...props, sections, arranged, revealed });
  useLayoutEffect(() => {
    latest.current = { ...props, sections, arranged, revealed };
  });

  const finish = () => {
    if (isSaving) return;
    setChosen(undefined);
    setRevealed(undefined);
  };
  const isArranging = arranged !== undefined && sections[arranged].length > 0;
  const isRevealing = props.contacts.some(({ publicKey }) => publicKey === revealed);
  useBackgroundDismiss(isArranging || isRevealing, finish);

  const [actions] = useState<BoardActions>(() => {
    const close = () => setRevealed(undefined);
    const save = (change: () => Promise<void>, failure: string) => run(change, say, () => failure);
    const moveOnto: BoardActions['moveOnto'] = async (section, key, target) => {
      const { sections, searching, onReorder } = latest.current;
      const keys = keysOf(sections, section);
      const next = movedOnto(keys, key, target);
      if (searching || key === target || next === keys) return;
      await save(() => onReorder(section, next), 'Не удалось сохранить порядок. Попробуйте ещё раз.');
    };
    return {
      moveOnto,
      tap(contact) {
        const { arranged, revealed, onOpen } = latest.current;
        if (arranged && sectionOf(latest.current.sections, contact) === arranged) return;
        close();
        if (revealed !== contact.publicKey) onOpen(contact);
      },
      arrange(section) {
        if (latest.current.searching) return;
        close();
        setChosen(section);
        // A busy device hears of the end of the hold before it has drawn anew: that is no tap.
        latest.current.arranged = section;
      },
      reveal({ publicKey }, isOpen) {
        setRevealed(known => (isOpen ? publicKey : known === publicKey ? undefined : known));
      },
      changeFavorite: contact => latest.current.onFavorite(contact),
      remove(contact, kind) {
        close();
        latest.current.onRemove({ contact, kind });
      },
      toggleSound(contact) {
        const isOn = contact.notificationSound ?? alertPreferences().sound;
        const { onSound } = latest.current;
        void save(() => onSound(contact, !isOn), 'Не удалось сохранить звук для контакта. Попробуйте ещё раз.');
      },
      step(section, key, delta) {
        const keys = keysOf(latest.current.sections, section);
        const neighbour = keys[keys.indexOf(key) + delta];
        if (neighbour !== undefined) void moveOnto(section, key, neighbour);
      },
    };
  });
  return { arranged, revealed, isSaving, notice, finish, actions };
}

function keysOf(sections: BoardSections, section: ContactSection): readonly string[] {
  return sections[section].map(({ publicKey }) => publicKey);
}

function sectionOf({ favorites }: BoardSections, { publicKey }: Contact): ContactSection {
  return favorites.some(favorite => favorite.publicKey === publicKey) ? 'favorites' : 'contacts';
}
