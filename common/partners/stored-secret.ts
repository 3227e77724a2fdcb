/** Stands for a stored secret wherever a page sees or sends one. Pages never get the secret itself. */
export const STORED_SECRET_PLACEHOLDER = '••••korvane-stored-secret••••'
