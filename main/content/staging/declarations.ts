/*
 * Describes what a staged run may write or delete, and checks such a list. One pass claims each
 * path, checks the expected hashes and then the metadata of logical outputs. The first broken rule
 * throws, and success returns nothing.
 */
import { isAbsolute } from 'node:path'
import { hasControlCharacters, isSha256 } from '../commands/field-rules'
import type { DeclaredOutput } from '../worksets/records'

/**
 * Counts deletions too: 256 declarations pass, 257 are refused, and so is an empty list.
 */
export const MAX_STAGED_FILES = 256

/** A file that a run is going to write: `outputPath` in its outputs folder becomes `targetPath` in the workset. */
export interface StagedWrite {
  kind: 'create' | 'replace'
  targetPath: string
  outputPath: string
  /**
   * Goes on as the expected content hash of a replacement; `asAssetChange` leaves it out for
   * 'create'.
   */
  expectedBlobSha256?: string
  logicalOutput?: DeclaredOutput
}

export type StagedOutputDeclaration = StagedWrite | { kind: 'delete'; targetPath: string; expectedBlobSha256?: string }

/** It becomes the name of a folder. */
export function validateIdentity(label: string, value: string): void {
  // The first character has to be a letter or digit, which rules out "." and "..". No separator is
  // allowed, and 200 characters is the limit.
  if (!/^[A-Za-z0-9][\w.-]{0,199}$/.test(value)) throw new Error(`${label} is not a safe staging identity`)
}

export function validateDeclarations(declarations: readonly StagedOutputDeclaration[]): void {
  if (declarations.length < 1 || declarations.length > MAX_STAGED_FILES) {
    throw new Error('staged execution declarations exceed file-count bounds')
  }
  // Targets and outputs are claimed separately, so an output may have the same path as a target.
  // Deleting and creating one target in the same list fails as a duplicate.
  const claimTarget = pathClaims('target')
  const claimOutput = pathClaims('output')
  for (const declaration of declarations) {
    claimTarget(declaration.targetPath)
    if (declaration.kind !== 'delete') claimOutput(declaration.outputPath)
    if (declaration.expectedBlobSha256 !== undefined && !isSha256(declaration.expectedBlobSha256)) {
      throw new Error('staged expected blob hash is invalid')
    }
    if (declaration.kind !== 'delete') validateLogicalOutput(declaration)
  }
}

/** Names that differ in letter case alone are one file on most disks. */
function pathClaims(label: string): (path: string) => void {
  const taken = new Set<string>()
  return path => {
    // Without the NFC rule one visible name could come in two spellings that the set takes for
    // different paths. The segment test refuses "", "a//b", "a/", "./a" and "../a".
    const isInvalid =
      path !== path.normalize('NFC') ||
      isAbsolute(path) ||
      path.includes('\\') ||
      hasControlCharacters(path) ||
      path.split('/').some(segment => ['', '.', '..'].includes(segment))
    if (isInvalid) throw new Error('staged relative path is invalid')
    if (taken.has(path.toLowerCase())) throw new Error(`staged ${label} path is duplicated`)
    taken.add(path.toLowerCase())
  }
}

function validateLogicalOutput({ logicalOutput: output, targetPath }: StagedWrite): void {
  if (!output) return
  // The key is lower-case words joined by single marks: "q1-report" passes, "Q1" and "a--b" do
  // not.
  const isValid =
    output.sourcePath === targetPath &&
    /^[a-z0-9]+(?:[._-][a-z0-9]+)*$/.test(output.outputKey) &&
    [output.displayName, output.mediaType, output.mediaIntent, output.deliveryIntent].every(Boolean) &&
    isSha256(output.basePolicyFingerprint)
  if (!isValid) throw new Error('staged logical output metadata is invalid')
}
