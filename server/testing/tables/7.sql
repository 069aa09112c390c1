PRAGMA user_version = 7;
CREATE TABLE clearings (
    clearing INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    peer TEXT NOT NULL,
    UNIQUE (kind, id, peer)
  ) STRICT;
CREATE TABLE people (
    key TEXT PRIMARY KEY,
    account_id TEXT NOT NULL UNIQUE,
    token_hash TEXT NOT NULL UNIQUE,
    last_seen INTEGER NOT NULL DEFAULT 0
  ) STRICT;
CREATE TABLE deleted_people (token_hash TEXT PRIMARY KEY) STRICT;
CREATE TABLE logins (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    login TEXT NOT NULL UNIQUE,
    email TEXT UNIQUE,
    phone TEXT UNIQUE,
    salt TEXT NOT NULL,
    proof_hash TEXT NOT NULL,
    revision INTEGER NOT NULL,
    updated INTEGER NOT NULL,
    recovery_proof_hash TEXT,
    recovery_root TEXT,
    recovery_vault TEXT,
    vault TEXT NOT NULL
  ) STRICT;
CREATE TABLE confirmed_emails (key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE) STRICT;
CREATE TABLE agreements (
    id INTEGER PRIMARY KEY,
    key TEXT NOT NULL,
    login TEXT NOT NULL,
    accepted_at INTEGER NOT NULL,
    region TEXT NOT NULL,
    language TEXT NOT NULL,
    data_consent INTEGER NOT NULL,
    digest TEXT NOT NULL REFERENCES legal_editions,
    expires INTEGER
  ) STRICT;
CREATE INDEX agreements_by_key ON agreements (key);
CREATE INDEX agreements_by_login ON agreements (login);
CREATE INDEX agreements_by_expiry ON agreements (expires);
CREATE TABLE legal_editions (digest TEXT PRIMARY KEY, edition TEXT NOT NULL) STRICT;
CREATE TABLE confirmations (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      login TEXT NOT NULL,
      key TEXT NOT NULL,
      email TEXT,
      phone TEXT,
      tries INTEGER NOT NULL,
      confirmed INTEGER NOT NULL,
      expires INTEGER NOT NULL
    ) STRICT;
CREATE INDEX confirmations_by_expiry ON confirmations (expires);
CREATE TABLE pairs (
    owner TEXT NOT NULL,
    peer TEXT NOT NULL,
    epoch TEXT NOT NULL,
    linked INTEGER NOT NULL,
    active INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    removed_at INTEGER NOT NULL,
    PRIMARY KEY (owner, peer)
  ) STRICT, WITHOUT ROWID;
CREATE TABLE blocks (
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    peer TEXT NOT NULL,
    PRIMARY KEY (owner, peer)
  ) STRICT, WITHOUT ROWID;
CREATE INDEX blocks_by_peer ON blocks (peer);
CREATE TABLE removal_requests (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      removal TEXT NOT NULL,
      expires INTEGER NOT NULL,
      PRIMARY KEY (owner, id)
    ) STRICT;
CREATE INDEX removal_requests_by_expiry ON removal_requests (expires);
CREATE TABLE contact_codes (
      id TEXT PRIMARY KEY,
      issuer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      issuer_name TEXT NOT NULL,
      code_hash TEXT UNIQUE,
      automatic INTEGER NOT NULL,
      state TEXT NOT NULL,
      expires INTEGER,
      waiting TEXT REFERENCES people ON DELETE SET NULL,
      waiting_name TEXT,
      claimer TEXT REFERENCES people ON DELETE CASCADE,
      claimer_name TEXT,
      epoch TEXT
    ) STRICT;
CREATE INDEX contact_codes_by_issuer ON contact_codes (issuer);
CREATE INDEX contact_codes_by_claimer ON contact_codes (claimer);
CREATE INDEX contact_codes_by_waiting ON contact_codes (waiting);
CREATE TABLE invitations (
      id TEXT PRIMARY KEY,
      issuer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      token_hash TEXT NOT NULL UNIQUE,
      expires INTEGER NOT NULL,
      guest TEXT,
      receipt TEXT
    ) STRICT;
CREATE INDEX invitations_by_issuer ON invitations (issuer);
CREATE INDEX invitations_by_expiry ON invitations (expires);
CREATE TABLE used_invites (token_hash TEXT PRIMARY KEY, guest TEXT NOT NULL) STRICT;
CREATE TABLE profiles (
      key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      name TEXT NOT NULL,
      revision INTEGER NOT NULL,
      previous_names TEXT NOT NULL,
      photo TEXT
    ) STRICT;
CREATE TABLE profile_covers (
      key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      revision TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      image TEXT NOT NULL
    ) STRICT;
CREATE TABLE envelopes (
    seq INTEGER PRIMARY KEY,
    recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    state INTEGER NOT NULL,
    is_message INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    digest TEXT NOT NULL,
    nonce BLOB,
    ciphertext BLOB,
    UNIQUE (recipient, sender, id)
  ) STRICT;
CREATE INDEX waiting_by_sender ON envelopes (recipient, sender, is_message, seq)
    WHERE state = 0;
CREATE INDEX late_by_sender ON envelopes (recipient, sender, seq) WHERE state = 1 AND ciphertext IS NOT NULL;
CREATE INDEX late_recordings ON envelopes (expires) WHERE state = 1 AND ciphertext IS NOT NULL AND length(ciphertext) > 65536;
CREATE INDEX envelopes_by_expiry ON envelopes (expires);
CREATE TABLE inbox_devices (
    device INTEGER PRIMARY KEY,
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    installation TEXT NOT NULL,
    seen INTEGER NOT NULL,
    UNIQUE (owner, installation)
  ) STRICT;
CREATE INDEX inbox_devices_by_sight ON inbox_devices (seen);
CREATE INDEX inbox_devices_by_owner ON inbox_devices (owner, seen);
CREATE TABLE late_envelopes (
    device INTEGER NOT NULL REFERENCES inbox_devices ON DELETE CASCADE,
    sender TEXT NOT NULL,
    is_message INTEGER NOT NULL,
    seq INTEGER NOT NULL REFERENCES envelopes ON DELETE CASCADE,
    PRIMARY KEY (device, sender, is_message, seq)
  ) STRICT, WITHOUT ROWID;
CREATE INDEX late_envelopes_by_seq ON late_envelopes (seq);
CREATE TABLE ringing_calls (
      session TEXT PRIMARY KEY,
      caller TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      instance TEXT NOT NULL,
      called TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      expires INTEGER NOT NULL
    ) STRICT;
CREATE TABLE files (
      file INTEGER PRIMARY KEY,
      sender TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      state TEXT NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      expires INTEGER NOT NULL,
      header_digest TEXT NOT NULL,
      nonce BLOB,
      ciphertext BLOB,
      UNIQUE (sender, id)
    ) STRICT;
CREATE INDEX files_between ON files (recipient, sender);
CREATE INDEX open_files ON files (expires) WHERE state = 'open';
CREATE INDEX files_by_expiry ON files (expires);
CREATE TABLE file_parts (
    file INTEGER NOT NULL REFERENCES files ON DELETE CASCADE,
    part INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (file, part)
  ) STRICT;
CREATE TABLE video_takers (
      person TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID;
CREATE TABLE videos (
      
  video INTEGER PRIMARY KEY,
  id TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'open',
  source_bytes INTEGER NOT NULL,
  reserved_bytes INTEGER NOT NULL,
  max_segments INTEGER NOT NULL,
  actual_bytes INTEGER,
  actual_segments INTEGER,
  final_nonce BLOB,
  final_ciphertext BLOB,
  expires INTEGER NOT NULL,
      sender TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      header_digest TEXT NOT NULL,
      UNIQUE (sender, id)
    ) STRICT;
CREATE INDEX videos_by_recipient ON videos (recipient);
CREATE INDEX open_videos ON videos (expires) WHERE state IN ('open', 'final');
CREATE INDEX videos_by_expiry ON videos (expires);
CREATE TABLE video_segments (
    video INTEGER NOT NULL REFERENCES videos ON DELETE CASCADE,
    segment INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (video, segment)
  ) STRICT;
CREATE TABLE group_chats (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    description TEXT NOT NULL,
    purpose TEXT,
    photo TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    settled INTEGER NOT NULL,
    audience INTEGER NOT NULL
  ) STRICT;
CREATE TABLE group_pictures (
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    kind TEXT NOT NULL,
    revision INTEGER NOT NULL,
    image TEXT NOT NULL,
    PRIMARY KEY (group_id, kind)
  ) STRICT;
CREATE TABLE group_members (
    membership INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    person TEXT NOT NULL,
    epoch TEXT NOT NULL,
    name TEXT NOT NULL,
    color INTEGER NOT NULL,
    is_admin INTEGER NOT NULL,
    joined_at INTEGER NOT NULL,
    state TEXT NOT NULL DEFAULT 'active',
    ended_at INTEGER,
    farewell TEXT,
    last_seq INTEGER NOT NULL DEFAULT 0,
    last_deletion INTEGER NOT NULL DEFAULT 0,
    cutoff INTEGER NOT NULL DEFAULT 0,
    visibility INTEGER NOT NULL DEFAULT 0
  ) STRICT;
CREATE UNIQUE INDEX present_members ON group_members (group_id, person) WHERE state = 'active';
CREATE INDEX former_members ON group_members (group_id, ended_at) WHERE state <> 'active';
CREATE INDEX memberships ON group_members (person);
CREATE TABLE group_invitations (
    id TEXT PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    inviter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    invitee TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    state TEXT NOT NULL DEFAULT 'pending',
    seen TEXT,
    created_at INTEGER NOT NULL
  ) STRICT;
CREATE UNIQUE INDEX pending_members ON group_invitations (group_id, invitee) WHERE state = 'pending';
CREATE INDEX invitations_by_inviter ON group_invitations (inviter);
CREATE INDEX invitations_by_invitee ON group_invitations (invitee);
CREATE TABLE answered_requests (
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    digest TEXT NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (person, id)
  ) STRICT;
CREATE INDEX answered_requests_by_expiry ON answered_requests (expires);
CREATE TABLE group_messages (
    message INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    author INTEGER NOT NULL REFERENCES group_members,
    revision INTEGER NOT NULL,
    kind TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    digest TEXT NOT NULL,
    size INTEGER NOT NULL,
    nonce BLOB,
    ciphertext BLOB,
    UNIQUE (group_id, sender, id)
  ) STRICT;
CREATE INDEX group_messages_by_expiry ON group_messages (expires);
CREATE INDEX group_messages_by_author ON group_messages (author);
CREATE TABLE group_rows (
    membership INTEGER NOT NULL REFERENCES group_members ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    message INTEGER NOT NULL REFERENCES group_messages ON DELETE CASCADE,
    state INTEGER NOT NULL,
    hidden INTEGER NOT NULL DEFAULT 0,
    read_at INTEGER,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    UNIQUE (membership, seq)
  ) STRICT;
CREATE INDEX group_rows_by_message ON group_rows (message, membership, read_at);
CREATE INDEX waiting_group_rows ON group_rows (membership, seq) WHERE state = 0;
CREATE TABLE group_files (
    file INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    parts INTEGER NOT NULL,
    is_complete INTEGER NOT NULL DEFAULT 0,
    expires INTEGER NOT NULL,
    UNIQUE (group_id, sender, id)
  ) STRICT;
CREATE INDEX group_files_by_sender ON group_files (sender, parts);
CREATE INDEX group_files_by_expiry ON group_files (expires);
CREATE TABLE group_file_parts (
    file INTEGER NOT NULL REFERENCES group_files ON DELETE CASCADE,
    part INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (file, part)
  ) STRICT;
CREATE TABLE group_deletions (
    membership INTEGER NOT NULL REFERENCES group_members ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    scope TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (membership, seq)
  ) STRICT, WITHOUT ROWID;
CREATE TABLE complaints (
      reporter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      group_id TEXT NOT NULL REFERENCES group_chats,
      target TEXT NOT NULL,
      reason TEXT NOT NULL,
      text TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (reporter, id)
    ) STRICT;
CREATE INDEX complaints_by_time ON complaints (created_at);
CREATE TABLE complaint_reports (
    id TEXT PRIMARY KEY,
    group_id TEXT NOT NULL,
    reporter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    target TEXT NOT NULL,
    reason TEXT NOT NULL,
    text TEXT NOT NULL,
    last_text TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    occurrences INTEGER NOT NULL DEFAULT 1,
    status TEXT NOT NULL DEFAULT 'open',
    UNIQUE (reporter, target, group_id, reason)
  ) STRICT;
CREATE INDEX complaint_reports_by_target ON complaint_reports (target);
CREATE INDEX complaint_reports_by_time ON complaint_reports (updated_at, id);
CREATE TABLE complaint_reviews (
    seq INTEGER PRIMARY KEY,
    report TEXT NOT NULL REFERENCES complaint_reports ON DELETE CASCADE,
    status TEXT NOT NULL,
    note TEXT NOT NULL,
    reviewer TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT;
CREATE INDEX complaint_reviews_by_report ON complaint_reviews (report);
CREATE TABLE support_messages (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    time INTEGER NOT NULL,
    content TEXT NOT NULL,
    administrator TEXT,
    answered INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    recording_nonce BLOB,
    recording BLOB,
    UNIQUE (person, id)
  ) STRICT;
CREATE INDEX support_talks ON support_messages (person, seq, answered, expires);
CREATE INDEX unanswered_requests ON support_messages (person, seq) WHERE answered = 0;
CREATE INDEX support_messages_by_expiry ON support_messages (expires);
CREATE TRIGGER drop_file_of_request AFTER DELETE ON support_messages WHEN OLD.administrator IS NULL BEGIN
    DELETE FROM files WHERE sender = OLD.person AND id = OLD.id;
  END;
CREATE TABLE cache_warnings (
      person TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
      time INTEGER NOT NULL
    ) STRICT;
CREATE TABLE letters (
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    kind TEXT NOT NULL,
    created INTEGER NOT NULL,
    delivered INTEGER NOT NULL,
    revoked INTEGER NOT NULL,
    ownerHidden INTEGER NOT NULL,
    recipientHidden INTEGER NOT NULL,
    seenAt INTEGER,
    declinedAt INTEGER,
    ownerReady INTEGER NOT NULL,
    recipientReady INTEGER NOT NULL,
    openAt INTEGER,
    PRIMARY KEY (owner, id)
  ) STRICT;
CREATE INDEX letters_by_recipient ON letters (recipient, created);
CREATE TABLE stories (
      file INTEGER PRIMARY KEY,
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      state TEXT NOT NULL,
      created INTEGER NOT NULL,
      expires INTEGER NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      digest TEXT NOT NULL,
      touched INTEGER NOT NULL,
      UNIQUE (owner, id)
    ) STRICT;
CREATE INDEX stories_by_expiry ON stories (expires);
CREATE TABLE story_viewers (
      file INTEGER NOT NULL REFERENCES stories ON DELETE CASCADE,
      viewer TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      nonce BLOB NOT NULL,
      ciphertext BLOB NOT NULL,
      viewed_at INTEGER,
      reaction TEXT NOT NULL,
      PRIMARY KEY (file, viewer)
    ) STRICT, WITHOUT ROWID;
CREATE INDEX stories_by_viewer ON story_viewers (viewer);
CREATE TABLE secure_story_rooms (
      file INTEGER NOT NULL REFERENCES stories ON DELETE CASCADE,
      viewer TEXT NOT NULL,
      room TEXT NOT NULL,
      device TEXT NOT NULL,
      PRIMARY KEY (file, viewer)
    ) STRICT, WITHOUT ROWID;
CREATE TABLE story_parts (
    file INTEGER NOT NULL REFERENCES stories ON DELETE CASCADE,
    part INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (file, part)
  ) STRICT;
CREATE TABLE secure_devices (
    device TEXT PRIMARY KEY,
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    signature_key TEXT NOT NULL,
    card TEXT NOT NULL,
    card_until INTEGER NOT NULL,
    installation TEXT,
    is_revoked INTEGER NOT NULL DEFAULT 0
  ) STRICT, WITHOUT ROWID;
CREATE INDEX secure_devices_by_person ON secure_devices (person);
CREATE TABLE secure_packages (
    id TEXT PRIMARY KEY,
    device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
    package TEXT NOT NULL,
    state INTEGER NOT NULL DEFAULT 0,
    expires INTEGER NOT NULL
  ) STRICT;
CREATE INDEX secure_packages_by_device ON secure_packages (device, state);
CREATE INDEX secure_packages_by_expiry ON secure_packages (expires);
CREATE TABLE secure_proofs (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      nonce TEXT NOT NULL,
      owner_device TEXT NOT NULL,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient_device TEXT NOT NULL,
      item TEXT NOT NULL,
      box TEXT,
      expires INTEGER NOT NULL,
      UNIQUE (owner, nonce)
    ) STRICT;
CREATE INDEX secure_proofs_by_recipient ON secure_proofs (recipient_device);
CREATE INDEX secure_proofs_by_owner ON secure_proofs (owner_device);
CREATE INDEX secure_proofs_by_expiry ON secure_proofs (expires);
CREATE TABLE secure_preparations (
    room TEXT PRIMARY KEY,
    preparation TEXT NOT NULL,
    attempt TEXT,
    expires INTEGER NOT NULL
  ) STRICT;
CREATE TABLE secure_rooms (
    id TEXT PRIMARY KEY,
    context TEXT NOT NULL,
    genesis TEXT NOT NULL,
    policy TEXT NOT NULL,
    epoch INTEGER NOT NULL DEFAULT 1,
    last_seq INTEGER NOT NULL DEFAULT 0,
    is_closed INTEGER NOT NULL DEFAULT 0
  ) STRICT, WITHOUT ROWID;
CREATE TABLE secure_stays (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
    joined_seq INTEGER NOT NULL,
    left_seq INTEGER,
    acked_seq INTEGER NOT NULL,
    PRIMARY KEY (device, room)
  ) STRICT, WITHOUT ROWID;
CREATE INDEX secure_stays_by_room ON secure_stays (room);
CREATE TABLE secure_log (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    id TEXT NOT NULL,
    sender TEXT NOT NULL,
    device TEXT NOT NULL,
    kind TEXT NOT NULL,
    payload BLOB NOT NULL,
    metadata TEXT,
    recipients TEXT NOT NULL,
    comes_back INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    UNIQUE (room, seq)
  ) STRICT;
CREATE INDEX secure_log_by_expiry ON secure_log (expires);
CREATE TABLE secure_messages (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    device TEXT NOT NULL,
    message TEXT NOT NULL,
    wire TEXT NOT NULL,
    seq INTEGER,
    epoch INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    UNIQUE (room, device, message)
  ) STRICT;
CREATE INDEX secure_messages_by_expiry ON secure_messages (expires);
CREATE TABLE secure_renewals (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    ended INTEGER NOT NULL,
    person TEXT NOT NULL,
    PRIMARY KEY (room, seq)
  ) STRICT, WITHOUT ROWID;
CREATE TABLE secure_claims (
      device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
      request TEXT NOT NULL,
      reply TEXT NOT NULL,
      expires INTEGER NOT NULL,
      UNIQUE (device, request)
    ) STRICT;
CREATE INDEX secure_claims_by_expiry ON secure_claims (expires);
CREATE TABLE secure_files (
      file INTEGER PRIMARY KEY,
      room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
      device TEXT NOT NULL,
      id TEXT NOT NULL,
      bytes INTEGER NOT NULL,
      parts INTEGER NOT NULL,
      seq INTEGER NOT NULL,
      is_committed INTEGER NOT NULL DEFAULT 0,
      expires INTEGER NOT NULL,
      UNIQUE (room, device, id)
    ) STRICT;
CREATE INDEX secure_files_by_expiry ON secure_files (expires);
CREATE TABLE secure_file_parts (
    file INTEGER NOT NULL REFERENCES secure_files ON DELETE CASCADE,
    part INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (file, part)
  ) STRICT;
CREATE TABLE secure_videos (
      
  video INTEGER PRIMARY KEY,
  id TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'open',
  source_bytes INTEGER NOT NULL,
  reserved_bytes INTEGER NOT NULL,
  max_segments INTEGER NOT NULL,
  actual_bytes INTEGER,
  actual_segments INTEGER,
  final_nonce BLOB,
  final_ciphertext BLOB,
  expires INTEGER NOT NULL,
      room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
      device TEXT NOT NULL,
      epoch INTEGER NOT NULL,
      policy_digest TEXT NOT NULL,
      seq INTEGER NOT NULL,
      UNIQUE (room, device, id)
    ) STRICT;
CREATE INDEX secure_videos_by_device ON secure_videos (device);
CREATE INDEX secure_videos_by_expiry ON secure_videos (expires);
CREATE TABLE secure_video_takers (
      video INTEGER NOT NULL REFERENCES secure_videos ON DELETE CASCADE,
      device TEXT NOT NULL,
      PRIMARY KEY (video, device)
    ) STRICT, WITHOUT ROWID;
CREATE TABLE secure_video_segments (
    video INTEGER NOT NULL REFERENCES secure_videos ON DELETE CASCADE,
    segment INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (video, segment)
  ) STRICT;
CREATE TABLE badges (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      installation TEXT NOT NULL,
      revision INTEGER NOT NULL,
      count INTEGER NOT NULL,
      PRIMARY KEY (owner, installation)
    ) STRICT, WITHOUT ROWID;
CREATE TABLE server_settings (
    name TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    value TEXT NOT NULL
  ) STRICT;
CREATE TABLE administrators (key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE) STRICT;
CREATE TABLE appointments (name TEXT PRIMARY KEY) STRICT;
CREATE TABLE admin_journal (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    time INTEGER NOT NULL,
    action TEXT NOT NULL,
    actor TEXT NOT NULL,
    target TEXT NOT NULL,
    expires INTEGER NOT NULL
  ) STRICT;
CREATE INDEX admin_journal_by_expiry ON admin_journal (expires);
CREATE TABLE app_versions (
    key TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    client TEXT NOT NULL,
    version TEXT NOT NULL,
    build TEXT NOT NULL,
    seen INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (key, client, version, build)
  ) STRICT;
CREATE INDEX app_versions_by_expiry ON app_versions (expires);
CREATE TABLE quality_access (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    revision INTEGER NOT NULL,
    dedicated INTEGER NOT NULL
  ) STRICT;
CREATE TABLE territories (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    region TEXT NOT NULL,
    city TEXT NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;
CREATE TABLE traffic (
    time INTEGER NOT NULL,
    category TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (time, category)
  ) STRICT;
CREATE INDEX traffic_by_expiry ON traffic (expires);
CREATE TABLE host_samples (
      time INTEGER PRIMARY KEY,
      cpu REAL,
      memory REAL NOT NULL,
      disk REAL NOT NULL,
      rx REAL,
      tx REAL,
      expires INTEGER NOT NULL
    ) STRICT;
CREATE INDEX host_samples_by_expiry ON host_samples (expires);
CREATE TABLE idea_lists (
      kind TEXT PRIMARY KEY,
      revision INTEGER NOT NULL,
      settings TEXT NOT NULL,
      items TEXT NOT NULL,
      published TEXT,
      published_revision INTEGER NOT NULL DEFAULT 0,
      published_at INTEGER
    ) STRICT;
CREATE TABLE identity (server_id TEXT NOT NULL) STRICT;
