/** How finished files reach the user, as a sentence for the model. */
export const finalFilesRule = (hasPresentFiles = true): string =>
  hasPresentFiles
    ? 'Before the final reply, call `present_files` once with the exact existing paths of only the finished, user-facing files. Never copy them into a special output folder: the host leaves files in authorised user locations where they are, and delivers private session results to the default user location itself.'
    : 'Put finished files into the working directory, and name the exact path of each in the final reply; these paths are meant for the user.'
