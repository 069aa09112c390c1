import type { TableStep } from './ground/database';

/**
 * How the tables of earlier servers become those of today, in the order in which that came about. Databases are counted by the
 * number of steps that they have behind them, so a new one stands at the end, and none that has landed changes any more.
 */
export const tableSteps: readonly TableStep[] = [
  // Until here databases had no number, and may be of any earlier server.
  { table: 'deletion_requests', sql: 'DROP TABLE deletion_requests' },
  { table: 'letters', sql: 'DROP INDEX IF EXISTS letters_by_expiry' },
  { table: 'files', sql: 'DROP INDEX IF EXISTS files_by_recipient; DROP INDEX IF EXISTS waiting_files' },
  {
    // Whoever was invited had no place. Devices learn of those by a new revision.
    table: 'group_invitations',
    sql: `
      CREATE TEMP TABLE placeless AS SELECT group_id, invitee FROM group_invitations
        WHERE state = 'pending' AND NOT EXISTS (
          SELECT 1 FROM group_members AS place
          WHERE place.group_id = group_invitations.group_id AND place.person = invitee AND place.state = 'invited');
      UPDATE group_chats SET revision = revision + 1 WHERE id IN (SELECT group_id FROM placeless);
      INSERT INTO group_members (group_id, person, epoch, name, color, is_admin, joined_at, state)
        SELECT group_id, invitee, lower(hex(randomblob(16))), '', 0, 0, 0, 'invited' FROM placeless;
      DROP TABLE placeless`,
  },
  {
    // There was one sum for each sender, and then one that knew nothing of what waits for a second device.
    table: 'envelopes',
    sql: `
      DROP INDEX IF EXISTS waiting_envelopes;
      DROP TRIGGER IF EXISTS count_posted;
      DROP TRIGGER IF EXISTS count_settled;
      DROP TRIGGER IF EXISTS count_dropped;
      DROP TABLE IF EXISTS waiting_bytes;
      DROP TRIGGER IF EXISTS sum_posted;
      DROP TRIGGER IF EXISTS sum_settled;
      DROP TRIGGER IF EXISTS sum_dropped;
      CREATE TABLE IF NOT EXISTS waiting_sums (
        sender TEXT NOT NULL,
        place TEXT NOT NULL,
        bytes INTEGER NOT NULL,
        PRIMARY KEY (sender, place)
      ) STRICT, WITHOUT ROWID;
      DELETE FROM waiting_sums;
      INSERT INTO waiting_sums SELECT sender, recipient, sum(max(length(ciphertext), 4096)) FROM envelopes
        WHERE ciphertext IS NOT NULL GROUP BY sender, recipient`,
  },
  {
    table: 'secure_log',
    sql: `
      DROP TRIGGER IF EXISTS count_logged;
      DROP TRIGGER IF EXISTS count_unlogged;
      DROP TRIGGER IF EXISTS sum_logged;
      DROP TRIGGER IF EXISTS sum_unlogged;
      INSERT INTO waiting_sums SELECT sender, room, sum(max(length(payload) + length(coalesce(metadata, '')), 4096))
        FROM secure_log GROUP BY sender, room`,
  },
  {
    // Sums that posts were held against: what people have is counted anew at each start.
    table: 'envelopes',
    sql: `
      DROP TRIGGER IF EXISTS sum_posted;
      DROP TRIGGER IF EXISTS sum_settled;
      DROP TRIGGER IF EXISTS sum_dropped;
      DROP TRIGGER IF EXISTS sum_logged;
      DROP TRIGGER IF EXISTS sum_unlogged;
      DROP TRIGGER IF EXISTS count_group_message;
      DROP TRIGGER IF EXISTS count_emptied_message;
      DROP TRIGGER IF EXISTS count_dropped_message;
      DROP INDEX IF EXISTS secure_files_by_device;
      DROP TABLE IF EXISTS waiting_sums;
      DROP TABLE IF EXISTS group_bytes`,
  },
];
