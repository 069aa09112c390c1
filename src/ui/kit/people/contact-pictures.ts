import type { ComponentType } from 'react';

export type ContactAvatarMenuProps = {
  /** The contact's public key; without one the picture is the user's own, or a group's. */
  peer?: string;
  name: string;
  photo?: string;
  /** The photo that the contact publishes, where the screen knows it. */
  profilePhoto?: string;
  allowPhotoChange: boolean;
  busy: boolean;
  picking: boolean;
  onBusy: (picking: boolean) => void;
  /** A new photo as a data URI, or an empty text to remove it. */
  onPhoto: (photo: string) => void;
  onError: (text: string) => void;
  onClose: () => void;
  onStories: () => void;
};

/** What avatars need of contacts. */
export type ContactPictures = {
  ContactAvatarMenu: ComponentType<ContactAvatarMenuProps>;
  /** The profile signed in; fails when there is none. */
  getIdentity: () => Promise<{ publicKey: string }>;
  /**
   * Stores a photo of one's own choice for a contact, or removes it, and gives back the one in force now. Fails when
   * another profile than `owner` is signed in.
   */
  changeContactPhoto: (peer: string, photo: string, owner: string | undefined) => Promise<string>;
};

let pictures: ContactPictures | undefined;

/** Called once at start, before anything is drawn. Without it an avatar has no menu. */
export function provideContactPictures(provided: ContactPictures): void {
  pictures = provided;
}

export function contactPictures(): ContactPictures | undefined {
  return pictures;
}
