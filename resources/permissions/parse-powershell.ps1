# Prints the syntax tree of a command as JSON. The command is only read, never run.
# -Command is the Base64 form of its UTF-8 text.
param([string]$Command)

$ErrorActionPreference = 'Stop'

# Everything outside printable ASCII is escaped, so that no code page can change it.
function ConvertTo-JsonText($Value) {
  if ($null -eq $Value) { return 'null' }
  $escape = [System.Text.RegularExpressions.MatchEvaluator] {
    param($match)
    '\u{0:x4}' -f [int][char]$match.Value
  }
  return '"' + [regex]::Replace([string]$Value, '[^ !#-\[\]-~]', $escape) + '"'
}

function ConvertTo-JsonBoolean($Value) {
  if ($Value) { return 'true' }
  return 'false'
}

function ConvertTo-JsonNodes($Nodes) {
  $texts = @(foreach ($node in $Nodes) { ConvertTo-JsonNode $node })
  return '[' + ($texts -join ',') + ']'
}

function ConvertTo-JsonNode($Node) {
  if ($null -eq $Node) { return 'null' }
  $type = $Node.GetType().Name
  $fields = [ordered]@{ Type = ConvertTo-JsonText $type; Text = ConvertTo-JsonText $Node.Extent.Text }
  switch ($type) {
    'ScriptBlockAst' {
      $fields.BeginBlock = ConvertTo-JsonNode $Node.BeginBlock
      $fields.ProcessBlock = ConvertTo-JsonNode $Node.ProcessBlock
      $fields.EndBlock = ConvertTo-JsonNode $Node.EndBlock
      $declarations = @($Node.ParamBlock; $Node.DynamicParamBlock; $Node.CleanBlock; $Node.UsingStatements; $Node.Attributes)
      $fields.HasDeclarations = ConvertTo-JsonBoolean (@($declarations | Where-Object { $null -ne $_ }).Count -gt 0)
    }
    'NamedBlockAst' {
      $fields.Statements = ConvertTo-JsonNodes $Node.Statements
      $fields.HasDeclarations = ConvertTo-JsonBoolean (@($Node.Traps | Where-Object { $null -ne $_ }).Count -gt 0)
    }
    'PipelineAst' {
      $fields.PipelineElements = ConvertTo-JsonNodes $Node.PipelineElements
      $fields.Background = ConvertTo-JsonBoolean $Node.Background
    }
    'CommandAst' {
      $fields.InvocationOperator = ConvertTo-JsonText $Node.InvocationOperator
      $fields.Redirections = ConvertTo-JsonNodes $Node.Redirections
      $fields.CommandElements = ConvertTo-JsonNodes $Node.CommandElements
    }
    'CommandExpressionAst' {
      $fields.Redirections = ConvertTo-JsonNodes $Node.Redirections
      $fields.Expression = ConvertTo-JsonNode $Node.Expression
    }
    'FileRedirectionAst' { $fields.Location = ConvertTo-JsonNode $Node.Location }
    'StringConstantExpressionAst' { $fields.Value = ConvertTo-JsonText $Node.Value }
    'ExpandableStringExpressionAst' {
      $fields.Value = ConvertTo-JsonText $Node.Value
      $fields.NestedExpressions = ConvertTo-JsonNodes $Node.NestedExpressions
    }
    'ArrayLiteralAst' { $fields.Elements = ConvertTo-JsonNodes $Node.Elements }
    'VariableExpressionAst' { $fields.VariablePath = ConvertTo-JsonText $Node.VariablePath.UserPath }
    'CommandParameterAst' {
      $fields.ParameterName = ConvertTo-JsonText $Node.ParameterName
      $fields.Argument = ConvertTo-JsonNode $Node.Argument
    }
    'InvokeMemberExpressionAst' { $fields.Member = ConvertTo-JsonNode $Node.Member }
  }
  $texts = foreach ($name in $fields.Keys) { '"' + $name + '":' + $fields[$name] }
  return '{' + ($texts -join ',') + '}'
}

try {
  $text = [System.Text.Encoding]::UTF8.GetString([System.Convert]::FromBase64String($Command))
  $tokens = $null
  $errors = $null
  $tree = [System.Management.Automation.Language.Parser]::ParseInput($text, [ref]$tokens, [ref]$errors)
  $messages = @(foreach ($problem in $errors) { '{"Message":' + (ConvertTo-JsonText $problem.Message) + '}' })
  $output = '{"success":true,"ast":' + (ConvertTo-JsonNode $tree) + ',"parseErrors":[' + ($messages -join ',') + ']}'
} catch {
  $output = '{"success":false,"error":' + (ConvertTo-JsonText $_.Exception.Message) + '}'
}
[Console]::Out.Write($output)
exit 0
