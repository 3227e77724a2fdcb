import { resolve } from 'node:path'
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../common/digital-humans/role-template'
import type { RuntimeToolScope } from '../../common/digital-humans/tool-scope'
import { uniqueStrings } from '../../common/unique-strings'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import { type PromptKind, promptRef, writePromptAsset } from './prompt-assets'
import type { DigitalHumanInstance, DigitalHumanRuntimePolicy } from './runtime-records'
import { getDigitalHumanRuntimeStore } from './runtime-registry'

/** A partner's role as it is in force: the digital human and its newest policy. */
export interface RuntimeTemplateInstall {
  instance: DigitalHumanInstance
  policy: DigitalHumanRuntimePolicy
}

/** The role of the partner whose folder this is. Of several, the newest one that has a policy counts. */
export function findRuntimeTemplateInstall(workspaceRoot: string): RuntimeTemplateInstall | null {
  const store = getDigitalHumanRuntimeStore()
  for (const instance of store.listDigitalHumanInstances(resolve(workspaceRoot))) {
    const policy = instance.status === 'active' && store.getPolicy(instance.runtimePolicyRef)
    if (policy) return { instance, policy }
  }
  return null
}

export interface NewRuntimeInstall {
  digitalHumanInstanceId: string
  roleId: string
  workspaceRoot: string
  templateRef: DigitalHumanTemplateRef
  roleProfile: DigitalHumanRoleProfile
  systemPrompt: string
  rolePrompt: string
  /** Reference of the Python environment. */
  pythonRef: string
}

/** Gives a partner a new role. An earlier one of the same id is replaced, any other one steps back. */
export function writeRuntimeInstall(files: FileAssetService, install: NewRuntimeInstall): RuntimeTemplateInstall {
  const { digitalHumanInstanceId: id, templateRef, roleProfile, systemPrompt, rolePrompt } = install
  const workspaceRoot = resolve(install.workspaceRoot)
  const now = timeAfter(findRuntimeTemplateInstall(workspaceRoot)?.instance)
  const runtimeEnvironmentRefs = { python: install.pythonRef }
  const policy: DigitalHumanRuntimePolicy = {
    kind: 'digital-human.runtime-policy',
    digitalHumanInstanceId: id,
    templateRef,
    roleProfile,
    systemPromptRef: promptRef(id, 'system'),
    systemPromptAssetId: writePromptAsset(files, id, 'system', systemPrompt).id,
    systemPrompt,
    rolePromptRef: promptRef(id, 'role'),
    rolePromptAssetId: writePromptAsset(files, id, 'role', rolePrompt).id,
    rolePrompt,
    runtimeEnvironmentRefs,
    workspaceRoot,
    createdAt: now,
    updatedAt: now,
  }
  const instance: DigitalHumanInstance = {
    id,
    templateId: templateRef.id,
    templateVersion: templateRef.version,
    roleId: install.roleId,
    defaultWorkspaceRoot: workspaceRoot,
    runtimePolicyRef: `policies/${id}-policy.json`,
    runtimeEnvironmentRefs,
    memoryRefs: { roleMemoryRef: `memory/roles/${id}` },
    status: 'active',
    createdAt: now,
    updatedAt: now,
  }
  return saveInstall({ instance, policy })
}

/** The lists of a role's tool scope that change after its installation. */
export type RoleScopeChange = Partial<Pick<RuntimeToolScope, 'apps' | 'agents' | 'sources' | 'skills'>>

/**
 * Replaces lists of the role's tool scope and leaves everything else as it is. A list that stays the same writes
 * nothing, since each revision makes the role's running sessions look at their tools again.
 */
export function changeRoleToolScope(install: RuntimeTemplateInstall, change: RoleScopeChange): RuntimeTemplateInstall {
  const { instance, policy } = install
  const current = policy.roleProfile?.toolScope
  const toolScope = { ...current }
  for (const [key, list] of Object.entries(change)) toolScope[key as keyof RoleScopeChange] = uniqueStrings(list)
  if (JSON.stringify(toolScope) === JSON.stringify(current)) return install
  const updatedAt = timeAfter(instance)
  return saveInstall({
    instance: { ...instance, updatedAt },
    policy: { ...policy, roleProfile: { ...policy.roleProfile, toolScope }, updatedAt },
  })
}

export function changeRolePrompt(
  files: FileAssetService,
  { instance, policy }: RuntimeTemplateInstall,
  kind: PromptKind,
  text: string,
): RuntimeTemplateInstall {
  const { id } = writePromptAsset(files, instance.id, kind, text)
  const updatedAt = timeAfter(instance)
  return saveInstall({
    instance: { ...instance, updatedAt },
    policy: { ...policy, [`${kind}Prompt`]: text, [`${kind}PromptAssetId`]: id, updatedAt },
  })
}

/** The newest instance is the one in force, so a clock that was set back must not make a change look older. */
const timeAfter = (earlier: DigitalHumanInstance | undefined): string =>
  new Date(Math.max(Date.now(), earlier ? Date.parse(earlier.updatedAt) + 1 : 0)).toISOString()

function saveInstall(install: RuntimeTemplateInstall): RuntimeTemplateInstall {
  const store = getDigitalHumanRuntimeStore()
  store.saveDigitalHumanInstance(install.instance)
  store.savePolicy(install.instance.runtimePolicyRef, install.policy)
  return install
}
